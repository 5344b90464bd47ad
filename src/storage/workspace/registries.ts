import type { BookProjectManifest } from "@/domain/books/manifest";
import type { CatalogProjectRegistration } from "@/domain/catalog/registrations";
import { QuillmereError } from "@/domain/core/app-error";
import type {
  CatalogProjectSummary,
  LongProjectSummary,
} from "@/domain/workspace/project-summaries";
import type {
  CatalogRegistry,
  LongProjectRegistry,
  WorkspaceProjectRegistry,
} from "@/domain/workspace/registries";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { CatalogScan } from "@/storage/libraries/scan";
import { ProjectSummaries, type StoredNovel, type SummaryBuilders } from "./project-summaries";
import { CatalogRegistryFile, LongRegistryFile, type RegistryFileOptions } from "./registry-files";
import {
  acceptedLibraryRegistrations,
  libraryIdentityChanged,
  mergeLibraryProjectOrder,
  mergeProjectOrder,
  projectIdentityChanged,
  registrationIdentity,
} from "./registry-order";

export interface RegistryRepositoryOptions extends RegistryFileOptions, SummaryBuilders {
  readonly books: { scan(): Promise<BookScan> };
  readonly longProjects: {
    scan(): Promise<NovelScan>;
    load(projectId: string): Promise<StoredNovel>;
  };
  readonly catalogLibraries: { scan(): Promise<CatalogScan> };
  readonly marketplace: MarketplaceInstalls;
}

export interface BookScan {
  readonly manifests: readonly BookProjectManifest[];
  readonly warnings: readonly string[];
}

export interface NovelScan {
  readonly projects: readonly StoredNovel[];
  readonly warnings: readonly string[];
}

/** Libraries from the community arrive in two steps, between which the app may have died. */
export interface MarketplaceInstalls {
  /** Puts the folders of an unfinished install in their place. */
  recover(): Promise<unknown>;
  /** Takes what `recover` gave, once the folders are registered. */
  finish(install: unknown): Promise<void>;
}

export interface RegistryLoad {
  readonly registry: WorkspaceProjectRegistry;
  readonly catalogScan: CatalogScan;
  readonly warnings: readonly string[];
  /** Which registries were changed to match the folders. */
  readonly syncNotices: readonly string[];
}

/**
 * Which works and libraries there are, in the author's order, with what the drawer shows of them.
 *
 * The folders are the truth and the registry files follow them: whoever needs the registry takes it
 * from `bootstrap`, which looks at every folder again. That must stay cheap, since every decision of
 * the author does it: unchanged files are neither read nor compared, and nothing is written.
 */
export class RegistryRepository {
  private readonly options: RegistryRepositoryOptions;
  private readonly catalogFile: CatalogRegistryFile;
  private readonly novelFile: LongRegistryFile;
  private readonly summaries: ProjectSummaries;
  private readonly turns = new ProjectOperationQueue();

  constructor(options: RegistryRepositoryOptions) {
    this.options = options;
    this.catalogFile = new CatalogRegistryFile(options);
    this.novelFile = new LongRegistryFile(options);
    this.summaries = new ProjectSummaries(options);
  }

  bootstrap(): Promise<RegistryLoad> {
    return this.inTurn(() => this.reconcile());
  }

  /** Forgets the stored order and the libraries that are missing: all is as the folders have it. */
  rebuild(): Promise<RegistryLoad> {
    return this.inTurn(async () => {
      await this.options.marketplace.recover();
      const warnings: string[] = [];
      const found = await this.findProjects(warnings);
      const catalog = await this.reconcileCatalog(null, found, warnings);
      const longProjects = await this.reconcileLong(null, found, warnings);
      return {
        registry: { catalog, longProjects },
        catalogScan: found.catalogScan,
        warnings,
        syncNotices: [],
      };
    });
  }

  /** Brings one novel up to date without a look at the other works. */
  refreshLongProject(projectId: string): Promise<void> {
    return this.inTurn(async () => {
      const { longProjects } = this.options;
      const untold: string[] = []; // what stays wrong, the next bootstrap tells
      const stored = await this.novelFile.readOrSetAside(untold);
      const known =
        stored?.projects ?? this.summaries.ofNovels((await longProjects.scan()).projects, untold);
      const refreshed = this.summaries.ofNovels([await longProjects.load(projectId)], untold);
      if (refreshed.length === 0) return;
      const others = known.filter(({ id }) => id !== projectId);
      const projects = mergeProjectOrder(known, [...others, ...refreshed]);
      await this.novelFile.follow(stored, projects, untold);
    });
  }

  addCatalogProject(
    summary: CatalogProjectSummary,
    held?: WorkspaceProjectRegistry,
  ): Promise<WorkspaceProjectRegistry> {
    return this.inTurn(async () => {
      const { catalog, longProjects } = held ?? (await this.reconcile()).registry;
      const projects = [...catalog.projects.filter(({ id }) => id !== summary.id), summary];
      const written = await this.catalogFile.write({ ...catalog, projects });
      return { catalog: written, longProjects };
    });
  }

  addLongProject(
    summary: LongProjectSummary,
    held?: WorkspaceProjectRegistry,
  ): Promise<WorkspaceProjectRegistry> {
    return this.inTurn(async () => {
      const { catalog, longProjects } = held ?? (await this.reconcile()).registry;
      const others = longProjects.projects.filter(({ id }) => id !== summary.id);
      return { catalog, longProjects: await this.novelFile.write([...others, summary]) };
    });
  }

  addLibraryProject(
    registration: CatalogProjectRegistration,
    held?: WorkspaceProjectRegistry,
  ): Promise<WorkspaceProjectRegistry> {
    return this.inTurn(async () => {
      const { catalog, longProjects } = held ?? (await this.reconcile()).registry;
      if (
        [...catalog.projects, ...longProjects.projects].some(({ id }) => id === registration.id)
      ) {
        throw new QuillmereError("storage", "技能库或素材库 ID 与已有作品冲突。");
      }
      const identity = registrationIdentity(registration);
      const others = catalog.libraryProjects.filter(
        (library) => registrationIdentity(library) !== identity,
      );
      if (others.some(({ projectPath }) => projectPath === registration.projectPath)) {
        throw new QuillmereError("storage", "技能库或素材库文件夹已被其他项目注册。");
      }
      const written = await this.writeLibraries(catalog, [...others, registration]);
      return { catalog: written, longProjects };
    });
  }

  /** Removes exactly this registration: one with another folder is not the one that was meant. */
  removeLibraryProject(registration: CatalogProjectRegistration): Promise<void> {
    return this.inTurn(async () => {
      const { catalog } = (await this.reconcile()).registry;
      const identity = registrationIdentity(registration);
      const others = catalog.libraryProjects.filter(
        (library) =>
          registrationIdentity(library) !== identity ||
          library.projectPath !== registration.projectPath,
      );
      if (others.length < catalog.libraryProjects.length) {
        await this.writeLibraries(catalog, others);
      }
    });
  }

  /** What the file says, without a look at the folders; null when it can't be used. */
  loadStoredCatalog(): Promise<CatalogRegistry | null> {
    return this.catalogFile.read();
  }

  private async reconcile(): Promise<RegistryLoad> {
    const { marketplace } = this.options;
    const install = await marketplace.recover();
    const warnings: string[] = [];
    const storedCatalog = await this.catalogFile.readOrRepair(warnings);
    const storedNovels = await this.novelFile.readOrSetAside(warnings);
    const found = await this.findProjects(warnings);
    const catalog = await this.reconcileCatalog(storedCatalog, found, warnings);
    const longProjects = await this.reconcileLong(storedNovels, found, warnings);
    await marketplace.finish(install);
    const registry = { catalog, longProjects };
    const syncNotices = [
      ...catalogSyncNotice(storedCatalog, catalog),
      ...novelSyncNotice(storedNovels, longProjects),
    ];
    return { registry, catalogScan: found.catalogScan, warnings, syncNotices };
  }

  private async findProjects(warnings: string[]): Promise<FoundProjects> {
    const [bookScan, catalogScan, novelScan] = await Promise.all([
      this.options.books.scan(),
      this.options.catalogLibraries.scan(),
      this.options.longProjects.scan(),
    ]);
    warnings.push(...bookScan.warnings, ...catalogScan.warnings, ...novelScan.warnings);
    const books = this.summaries.ofBooks(bookScan.manifests, warnings);
    const novels = this.summaries.ofNovels(novelScan.projects, warnings);
    const libraries = acceptedLibraryRegistrations(catalogScan.registrations, books, warnings);
    return { books, novels, libraries, catalogScan };
  }

  private reconcileCatalog(
    stored: CatalogRegistry | null,
    { books, libraries }: FoundProjects,
    warnings: string[],
  ): Promise<CatalogRegistry> {
    const projects = mergeProjectOrder(stored?.projects ?? [], books);
    const libraryProjects = mergeLibraryProjectOrder(stored?.libraryProjects ?? [], libraries);
    return this.catalogFile.follow(stored, { projects, libraryProjects }, warnings);
  }

  private reconcileLong(
    stored: LongProjectRegistry | null,
    { novels }: FoundProjects,
    warnings: string[],
  ): Promise<LongProjectRegistry> {
    const projects = mergeProjectOrder(stored?.projects ?? [], novels);
    return this.novelFile.follow(stored, projects, warnings);
  }

  private writeLibraries(
    catalog: CatalogRegistry,
    libraryProjects: readonly CatalogProjectRegistration[],
  ): Promise<CatalogRegistry> {
    const libraryRevision = catalog.libraryRevision + 1;
    return this.catalogFile.write({ ...catalog, libraryRevision, libraryProjects });
  }

  /** Two at once would each write what it read before the other: a removed library would come back. */
  private inTurn<T>(task: () => Promise<T>): Promise<T> {
    return this.turns.enqueue("registries", task);
  }
}

/** What the folders hold, in their own order. */
interface FoundProjects {
  readonly books: readonly CatalogProjectSummary[];
  readonly novels: readonly LongProjectSummary[];
  readonly libraries: readonly CatalogProjectRegistration[];
  readonly catalogScan: CatalogScan;
}

function catalogSyncNotice(stored: CatalogRegistry | null, present: CatalogRegistry): string[] {
  const hasChanged =
    stored !== null &&
    (projectIdentityChanged(stored.projects, present.projects) ||
      libraryIdentityChanged(stored.libraryProjects, present.libraryProjects));
  return hasChanged ? ["创作空间及技能/素材注册表已根据项目清单自动同步。"] : [];
}

function novelSyncNotice(
  stored: LongProjectRegistry | null,
  present: LongProjectRegistry,
): string[] {
  const hasChanged = stored !== null && projectIdentityChanged(stored.projects, present.projects);
  return hasChanged ? ["长篇注册表已根据项目索引自动同步。"] : [];
}
