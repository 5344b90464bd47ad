import type { BookProjectManifest } from "@/domain/books/manifest";
import type { CatalogProjectRegistration } from "@/domain/catalog/registrations";
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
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
import { ProjectSummaries, type StoredNovel, type SummaryBuilders } from "./projects/summaries";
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
  readonly unreadableIds: readonly string[];
  readonly warnings: readonly string[];
}

export interface NovelScan {
  readonly projects: readonly StoredNovel[];
  readonly unreadableIds: readonly string[];
  readonly warnings: readonly string[];
}

/** A library from the community is installed in two steps, and a crash may fall between them. */
export interface MarketplaceInstalls {
  /** Moves the folders of an interrupted install into place. */
  recover(): Promise<unknown>;
  /** Deletes the intent that `recover` returned, once the folders are registered. */
  finish(install: unknown): Promise<void>;
}

export interface RegistryLoad {
  readonly registry: WorkspaceProjectRegistry;
  readonly catalogScan: CatalogScan;
  readonly warnings: readonly string[];
  /** Which registries were changed to match the folders. */
  readonly syncNotices: readonly string[];
  /** The titles, by folder, that the registries had for works which can't be opened any more. */
  readonly formerTitles: ReadonlyMap<string, string>;
}

/**
 * Which works and libraries there are, in the author's order, with what the drawer shows of them.
 *
 * The folders are the source of truth, so `bootstrap` scans them every time and updates the registry
 * files to match. It runs for most of the author's actions and must stay cheap: unchanged files are
 * neither read nor compared, and nothing is written.
 */
export class RegistryRepository {
  private readonly options: RegistryRepositoryOptions;
  private readonly catalogFile: CatalogRegistryFile;
  private readonly novelFile: LongRegistryFile;
  private readonly summaries: ProjectSummaries;
  private readonly lock = new ProjectOperationQueue();

  constructor(options: RegistryRepositoryOptions) {
    this.options = options;
    this.catalogFile = new CatalogRegistryFile(options);
    this.novelFile = new LongRegistryFile(options);
    this.summaries = new ProjectSummaries(options);
  }

  bootstrap(): Promise<RegistryLoad> {
    return this.withLock(() => this.reconcile());
  }

  /** Rebuilds the registries from the folders alone, dropping the stored order and missing libraries. */
  rebuild(): Promise<RegistryLoad> {
    return this.withLock(async () => {
      const warnings: string[] = [];
      await this.recoverInstall(warnings);
      const found = await this.findProjects(warnings);
      const catalog = await this.reconcileCatalog(null, found, warnings);
      const longProjects = await this.reconcileLong(null, found, warnings);
      return {
        registry: { catalog, longProjects },
        catalogScan: found.catalogScan,
        warnings,
        syncNotices: [],
        formerTitles: new Map(),
      };
    });
  }

  /** Updates one novel's entry without scanning the other works. */
  refreshLongProject(projectId: string): Promise<void> {
    return this.withLock(async () => {
      const { longProjects } = this.options;
      const ignoredWarnings: string[] = []; // the next bootstrap reports what is still wrong
      const stored = await this.novelFile.readOrSetAside(ignoredWarnings);
      const known =
        stored?.projects ??
        this.summaries.ofNovels((await longProjects.scan()).projects, ignoredWarnings);
      const refreshed = this.summaries.ofNovels(
        [await longProjects.load(projectId)],
        ignoredWarnings,
      );
      if (refreshed.length === 0) return;
      const others = known.filter(({ id }) => id !== projectId);
      const projects = mergeProjectOrder(known, [...others, ...refreshed]);
      await this.novelFile.follow(stored, projects, ignoredWarnings);
    });
  }

  addCatalogProject(
    summary: CatalogProjectSummary,
    held?: WorkspaceProjectRegistry,
  ): Promise<WorkspaceProjectRegistry> {
    return this.withLock(async () => {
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
    return this.withLock(async () => {
      const { catalog, longProjects } = held ?? (await this.reconcile()).registry;
      const others = longProjects.projects.filter(({ id }) => id !== summary.id);
      return { catalog, longProjects: await this.novelFile.write([...others, summary]) };
    });
  }

  addLibraryProject(
    registration: CatalogProjectRegistration,
    held?: WorkspaceProjectRegistry,
  ): Promise<WorkspaceProjectRegistry> {
    return this.withLock(async () => {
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

  /** Removes the registration only if its folder matches as well. */
  removeLibraryProject(registration: CatalogProjectRegistration): Promise<void> {
    return this.withLock(async () => {
      const { catalog } = (await this.reconcile()).registry;
      // It may still be in the file, although its folder and so this list don't have it any more.
      if (this.catalogFile.isUnread) {
        throw new QuillmereError("storage", "注册表暂时无法读取，请重试。");
      }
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

  /** The stored registry, without a scan; null when it is missing or damaged. */
  loadStoredCatalog(): Promise<CatalogRegistry | null> {
    return this.catalogFile.read();
  }

  private async reconcile(): Promise<RegistryLoad> {
    const { marketplace } = this.options;
    const warnings: string[] = [];
    const install = await this.recoverInstall(warnings);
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
    const present = new Set([...catalog.projects, ...longProjects.projects].map(({ id }) => id));
    const former = [...(storedCatalog?.projects ?? []), ...(storedNovels?.projects ?? [])]
      .filter(({ id }) => !present.has(id))
      .map(({ rootPath, title }) => [rootPath, title] as const);
    const formerTitles = new Map(former);
    return { registry, catalogScan: found.catalogScan, warnings, syncNotices, formerTitles };
  }

  /** An install that can't be completed keeps nobody from the works. */
  private async recoverInstall(warnings: string[]): Promise<unknown> {
    try {
      return await this.options.marketplace.recover();
    } catch (failure) {
      warnings.push(wrapStorageError(failure, "上次的技能安装没有完成。").message);
      return null;
    }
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
    const unreadableIds = new Set([...bookScan.unreadableIds, ...novelScan.unreadableIds]);
    return { books, novels, libraries, catalogScan, unreadableIds };
  }

  private reconcileCatalog(
    stored: CatalogRegistry | null,
    { books, libraries, unreadableIds }: FoundProjects,
    warnings: string[],
  ): Promise<CatalogRegistry> {
    const projects = mergeProjectOrder(stored?.projects ?? [], books, unreadableIds);
    const libraryProjects = mergeLibraryProjectOrder(stored?.libraryProjects ?? [], libraries);
    return this.catalogFile.follow(stored, { projects, libraryProjects }, warnings);
  }

  private reconcileLong(
    stored: LongProjectRegistry | null,
    { novels, unreadableIds }: FoundProjects,
    warnings: string[],
  ): Promise<LongProjectRegistry> {
    const projects = mergeProjectOrder(stored?.projects ?? [], novels, unreadableIds);
    return this.novelFile.follow(stored, projects, warnings);
  }

  private writeLibraries(
    catalog: CatalogRegistry,
    libraryProjects: readonly CatalogProjectRegistration[],
  ): Promise<CatalogRegistry> {
    const libraryRevision = catalog.libraryRevision + 1;
    return this.catalogFile.write({ ...catalog, libraryRevision, libraryProjects });
  }

  /** Without the lock, two updates would each write what they had read before the other. */
  private withLock<T>(task: () => Promise<T>): Promise<T> {
    return this.lock.enqueue("registries", task);
  }
}

/** The result of scanning the folders, in listing order. */
interface FoundProjects {
  readonly books: readonly CatalogProjectSummary[];
  readonly novels: readonly LongProjectSummary[];
  /** Works whose folders are there, but whose files the device failed to read. */
  readonly unreadableIds: ReadonlySet<string>;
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
