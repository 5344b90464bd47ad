import type { BookProjectManifest } from "@/domain/books/book-manifest";
import type { CatalogProjectRegistration } from "@/domain/catalog/registrations";
import { QuillmereError } from "@/domain/core/app-error";
import { safeParse } from "@/domain/core/schema";
import type {
  CatalogProjectSummary,
  LongProjectSummary,
} from "@/domain/workspace/project-summaries";
import {
  type CatalogRegistry,
  catalogRegistrySchema,
  type LongProjectRegistry,
  longProjectRegistrySchema,
  type WorkspaceProjectRegistry,
} from "@/domain/workspace/registries";
import type { FileTreeBackend } from "@/storage/files/file-tree-backend";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { CATALOG_PROJECTS_DIRECTORY, LONG_PROJECTS_DIRECTORY } from "@/storage/files/project-paths";
import { InvalidWorkspaceJsonError } from "@/storage/files/validated-json";
import type { CatalogScan } from "@/storage/libraries/library-scan";
import { ProjectSummaries, type StoredNovel, type SummaryBuilders } from "./project-summaries";
import { ReadAlike } from "./read-alike";
import {
  acceptedLibraryRegistrations,
  mergeLibraryProjectOrder,
  mergeProjectOrder,
  registrationIdentity,
} from "./registry-order";
import { WorkspaceRecord, type WorkspaceRecordOptions } from "./workspace-record";

export const CATALOG_REGISTRY_FILE = "catalog-registry.json";
export const CATALOG_REGISTRY_BACKUP_FILE = "catalog-registry.json.bak";
export const LONG_PROJECT_REGISTRY_FILE = "long-project-registry.json";

export interface RegistryRepositoryOptions extends WorkspaceRecordOptions, SummaryBuilders {
  readonly books: { scan(): Promise<BookScan> };
  readonly longProjects: {
    scan(): Promise<NovelScan>;
    load(projectId: string): Promise<StoredNovel>;
  };
  readonly catalogLibraries: { scan(): Promise<CatalogScan> };
  readonly marketplace: MarketplaceInstalls;
  now(): string;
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
  private readonly backend: FileTreeBackend;
  private readonly catalogFile: WorkspaceRecord<CatalogRegistry>;
  private readonly catalogBackup: WorkspaceRecord<CatalogRegistry>;
  private readonly novelFile: WorkspaceRecord<LongProjectRegistry>;
  private readonly summaries: ProjectSummaries;
  private readonly alike = new ReadAlike();
  private readonly turns = new ProjectOperationQueue();

  constructor(options: RegistryRepositoryOptions) {
    this.options = options;
    this.backend = options.backend;
    this.catalogFile = new WorkspaceRecord(CATALOG_REGISTRY_FILE, catalogRegistrySchema, options);
    this.catalogBackup = new WorkspaceRecord(
      CATALOG_REGISTRY_BACKUP_FILE,
      catalogRegistrySchema,
      options,
    );
    this.novelFile = new WorkspaceRecord(
      LONG_PROJECT_REGISTRY_FILE,
      longProjectRegistrySchema,
      options,
    );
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
      const stored = await this.storedNovels(warnings);
      const catalog = await this.saveCatalog(null, found.books, found.registrations, warnings);
      const longProjects = await this.saveNovels(stored, found.novels, warnings);
      return { registry: { catalog, longProjects }, catalogScan: found.libraries, warnings };
    });
  }

  /** Brings one novel up to date without a look at the other works. */
  refreshLongProject(projectId: string): Promise<void> {
    return this.inTurn(async () => {
      const warnings: string[] = []; // the next bootstrap tells them
      const stored = await this.storedNovels(warnings);
      const known = stored?.projects ?? (await this.findNovels(warnings));
      const novel = await this.options.longProjects.load(projectId);
      const refreshed = this.summaries.ofNovels([novel], warnings);
      if (refreshed.length === 0) return;
      const others = known.filter(({ id }) => id !== projectId);
      const projects = mergeProjectOrder(known, [...others, ...refreshed]);
      await this.saveNovels(stored, projects, warnings);
    });
  }

  addCatalogProject(
    summary: CatalogProjectSummary,
    held?: WorkspaceProjectRegistry,
  ): Promise<WorkspaceProjectRegistry> {
    return this.inTurn(async () => {
      const { catalog, longProjects } = held ?? (await this.reconcile()).registry;
      const projects = [...catalog.projects.filter(({ id }) => id !== summary.id), summary];
      const written = await this.writeCatalog({ ...catalog, updatedAt: this.now(), projects });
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
      const written = await this.novelFile.write({
        ...longProjects,
        updatedAt: this.now(),
        projects: [...others, summary],
      });
      return { catalog, longProjects: written };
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
      if (others.length < catalog.libraryProjects.length)
        await this.writeLibraries(catalog, others);
    });
  }

  /** What the file says, without a look at the folders; null when it can't be used. */
  async loadStoredCatalog(): Promise<CatalogRegistry | null> {
    try {
      return await this.catalogFile.read();
    } catch (failure) {
      if (failure instanceof InvalidWorkspaceJsonError) return null;
      throw failure;
    }
  }

  private async reconcile(): Promise<RegistryLoad> {
    const { marketplace } = this.options;
    const install = await marketplace.recover();
    const warnings: string[] = [];
    const storedCatalog = await this.storedCatalog(warnings);
    const storedNovels = await this.storedNovels(warnings);
    const found = await this.findProjects(warnings);

    const catalog = await this.saveCatalog(
      storedCatalog,
      mergeProjectOrder(storedCatalog?.projects ?? [], found.books),
      mergeLibraryProjectOrder(storedCatalog?.libraryProjects ?? [], found.registrations),
      warnings,
    );
    if (
      storedCatalog &&
      (worksDiffer(storedCatalog, catalog) || librariesDiffer(storedCatalog, catalog))
    ) {
      warnings.push("创作空间及技能/素材注册表已根据项目清单自动同步。");
    }
    const longProjects = await this.saveNovels(
      storedNovels,
      mergeProjectOrder(storedNovels?.projects ?? [], found.novels),
      warnings,
    );
    if (storedNovels && worksDiffer(storedNovels, longProjects)) {
      warnings.push("长篇注册表已根据项目索引自动同步。");
    }
    await marketplace.finish(install);
    return { registry: { catalog, longProjects }, catalogScan: found.libraries, warnings };
  }

  private async storedCatalog(warnings: string[]): Promise<CatalogRegistry | null> {
    let damaged = false;
    const stored = await this.catalogFile.readOrSetAside((backup) => {
      damaged = true;
      warnings.push(`创作空间及技能/素材注册表已损坏并备份：${backup}`);
    });
    if (!damaged) return stored;
    const copy = await this.catalogBackup.readOrSetAside((backup) =>
      warnings.push(`注册表备份也已损坏，已保留诊断文件：${backup}`),
    );
    if (copy === null) return null;
    warnings.push("已使用 catalog-registry.json.bak 恢复注册表。");
    return orKeep(copy, this.writeCatalog(copy), "创作空间及技能/素材注册表", warnings);
  }

  private storedNovels(warnings: string[]): Promise<LongProjectRegistry | null> {
    return this.novelFile.readOrSetAside((backup) =>
      warnings.push(`长篇注册表已损坏并备份：${backup}`),
    );
  }

  private async findProjects(warnings: string[]) {
    const [books, libraries, novels] = await Promise.all([
      this.scanWorks(CATALOG_PROJECTS_DIRECTORY, this.options.books, (scan) => scan.manifests),
      this.options.catalogLibraries.scan(),
      this.scanWorks(LONG_PROJECTS_DIRECTORY, this.options.longProjects, (scan) => scan.projects),
    ]);
    warnings.push(...books.warnings, ...libraries.warnings, ...novels.warnings);
    const summaries = this.summaries.ofBooks(books.manifests, warnings);
    return {
      books: summaries,
      novels: this.summaries.ofNovels(novels.projects, warnings),
      libraries,
      registrations: acceptedLibraryRegistrations(libraries.registrations, summaries, warnings),
    };
  }

  private async findNovels(warnings: string[]): Promise<readonly LongProjectSummary[]> {
    const { projects } = await this.scanWorks(
      LONG_PROJECTS_DIRECTORY,
      this.options.longProjects,
      (scan) => scan.projects,
    );
    return this.summaries.ofNovels(projects, warnings);
  }

  /** A folder that can't be read lists nothing, like an empty one: no author may lose works to that. */
  private async scanWorks<Scan extends { readonly warnings: readonly string[] }>(
    folder: string,
    works: { scan(): Promise<Scan> },
    foundIn: (scan: Scan) => readonly unknown[],
  ): Promise<Scan> {
    const scan = await works.scan();
    if (foundIn(scan).length > 0 || scan.warnings.length > 0) return scan;
    const entries = await this.backend.listStrict(folder); // fails when it can't tell
    return entries.length === 0 ? scan : works.scan();
  }

  /** Writes only what is new; without a stored registry all of it is. */
  private async saveCatalog(
    stored: CatalogRegistry | null,
    projects: readonly CatalogProjectSummary[],
    libraryProjects: readonly CatalogProjectRegistration[],
    warnings: string[],
  ): Promise<CatalogRegistry> {
    const sameLibraries =
      stored !== null && this.alike.lists(stored.libraryProjects, libraryProjects);
    if (sameLibraries && this.alike.lists(stored.projects, projects)) return stored;
    const libraryRevision = stored ? stored.libraryRevision + (sameLibraries ? 0 : 1) : 0;
    const next = {
      ...EMPTY_REGISTRY,
      updatedAt: this.now(),
      projects,
      libraryRevision,
      libraryProjects,
    };
    const catalog = parseCatalogRegistryValue(next, warnings);
    return orKeep(catalog, this.writeCatalog(catalog), "创作空间及技能/素材注册表", warnings);
  }

  private async saveNovels(
    stored: LongProjectRegistry | null,
    projects: readonly LongProjectSummary[],
    warnings: string[],
  ): Promise<LongProjectRegistry> {
    if (stored && this.alike.lists(stored.projects, projects)) return stored;
    const empty = { schemaVersion: 1 as const, updatedAt: this.now(), projects: [] };
    const novels = parseLongRegistryValue({ ...empty, projects }, stored ?? empty, warnings);
    return orKeep(novels, this.novelFile.write(novels), "长篇注册表", warnings);
  }

  private writeLibraries(
    catalog: CatalogRegistry,
    libraryProjects: readonly CatalogProjectRegistration[],
  ): Promise<CatalogRegistry> {
    const libraryRevision = catalog.libraryRevision + 1;
    return this.writeCatalog({
      ...catalog,
      updatedAt: this.now(),
      libraryRevision,
      libraryProjects,
    });
  }

  private async writeCatalog(catalog: CatalogRegistry): Promise<CatalogRegistry> {
    const written = await this.catalogFile.write(catalog);
    // The registry itself is safe by now; the copy catches up with the next change.
    await this.catalogBackup.write(written).catch(() => {});
    return written;
  }

  /** Two at once would each write what it read before the other: a removed library would come back. */
  private inTurn<T>(task: () => Promise<T>): Promise<T> {
    return this.turns.enqueue("registries", task);
  }

  private now(): string {
    return this.options.now();
  }
}

const EMPTY_REGISTRY: CatalogRegistry = {
  schemaVersion: 1,
  updatedAt: "1970-01-01T00:00:00.000Z",
  projects: [],
  libraryRevision: 0,
  libraryProjects: [],
};

/**
 * The folders say all that a registry does. So one that can't be written, as on a full disk, must not
 * keep the author from any work: it serves as it is, and the next look at the folders writes it.
 */
async function orKeep<T>(
  registry: T,
  writing: Promise<T>,
  name: string,
  warnings: string[],
): Promise<T> {
  try {
    return await writing;
  } catch {
    warnings.push(`${name}暂时无法保存，作品不受影响；释放存储空间后会重试。`);
    return registry;
  }
}

/** Rather a registry without libraries than none: the works are what the author needs first. */
function parseCatalogRegistryValue(next: CatalogRegistry, warnings: string[]): CatalogRegistry {
  const whole = safeParse(catalogRegistrySchema, next);
  if (whole.success) return whole.output;
  warnings.push("部分技能/素材项目无法写入注册表，已跳过损坏项。");
  const works = safeParse(catalogRegistrySchema, { ...next, libraryProjects: [] });
  return works.success ? works.output : EMPTY_REGISTRY;
}

function parseLongRegistryValue(
  next: LongProjectRegistry,
  fallback: LongProjectRegistry,
  warnings: string[],
): LongProjectRegistry {
  const result = safeParse(longProjectRegistrySchema, next);
  if (result.success) return result.output;
  warnings.push("部分长篇作品无法写入注册表，已保留上次可用注册表。");
  return fallback;
}

interface Works {
  readonly projects: readonly { readonly id: string }[];
}

function worksDiffer(stored: Works, now: Works): boolean {
  return !isSameSequence(stored.projects, now.projects, ({ id }) => id);
}

function librariesDiffer(stored: CatalogRegistry, now: CatalogRegistry): boolean {
  return !isSameSequence(stored.libraryProjects, now.libraryProjects, registrationIdentity);
}

function isSameSequence<T>(a: readonly T[], b: readonly T[], keyOf: (item: T) => string): boolean {
  return a.map(keyOf).join("\n") === b.map(keyOf).join("\n");
}
