import { safeParse } from "@/domain/core/schema";
import { syncEqual } from "@/domain/sync/canonical-json";
import {
  type CatalogRegistry,
  catalogRegistrySchema,
  type LongProjectRegistry,
  longProjectRegistrySchema,
} from "@/domain/workspace/registries";
import { InvalidWorkspaceJsonError } from "@/storage/files/validated-json";
import { WorkspaceRecord, type WorkspaceRecordOptions } from "./record";

const CATALOG_REGISTRY_FILE = "catalog-registry.json";
const CATALOG_REGISTRY_BACKUP_FILE = "catalog-registry.json.bak";
export const LONG_PROJECT_REGISTRY_FILE = "long-project-registry.json";

export interface RegistryFileOptions extends WorkspaceRecordOptions {
  now(): string;
}

type CatalogLists = Pick<CatalogRegistry, "projects" | "libraryProjects">;

/** The registry file of short stories, scripts and libraries, with its backup. */
export class CatalogRegistryFile {
  private readonly options: RegistryFileOptions;
  private readonly file: WorkspaceRecord<CatalogRegistry>;
  private readonly backup: WorkspaceRecord<CatalogRegistry>;

  constructor(options: RegistryFileOptions) {
    this.options = options;
    this.file = new WorkspaceRecord(CATALOG_REGISTRY_FILE, catalogRegistrySchema, options);
    this.backup = new WorkspaceRecord(CATALOG_REGISTRY_BACKUP_FILE, catalogRegistrySchema, options);
  }

  get isUnread(): boolean {
    return this.file.isUnread;
  }

  /** Null when the file is missing or damaged. Repairs nothing. */
  async read(): Promise<CatalogRegistry | null> {
    try {
      return await this.file.read();
    } catch (failure) {
      if (failure instanceof InvalidWorkspaceJsonError) return null;
      throw failure;
    }
  }

  /** Replaces a lost or damaged file by the backup. Null when neither is usable. */
  async readOrRepair(warnings: string[]): Promise<CatalogRegistry | null> {
    const stored = await this.file.readOrSetAside((backup) =>
      warnings.push(`${CATALOG_NAME}已损坏并备份：${backup}`),
    );
    if (this.file.isUnread) warnings.push(`${CATALOG_NAME}${UNREAD}`);
    if (stored !== null || this.file.isUnread) return stored;
    const copy = await this.backup.readOrSetAside((backup) =>
      warnings.push(`注册表备份也已损坏，已保留诊断文件：${backup}`),
    );
    if (copy === null) return null;
    warnings.push("已使用 catalog-registry.json.bak 恢复注册表。");
    return keepOnFailedWrite(copy, this.writeBoth(copy), CATALOG_NAME, warnings);
  }

  /** Updates the file to match a scan. Writes only on a difference, and never fails. */
  async follow(
    stored: CatalogRegistry | null,
    { projects, libraryProjects }: CatalogLists,
    warnings: string[],
  ): Promise<CatalogRegistry> {
    const sameLibraries = stored !== null && syncEqual(stored.libraryProjects, libraryProjects);
    if (sameLibraries && syncEqual(stored.projects, projects)) return stored;
    const libraryRevision = stored ? stored.libraryRevision + (sameLibraries ? 0 : 1) : 0;
    const updatedAt = this.options.now();
    const catalog = parseCatalogRegistryValue(
      { schemaVersion: 1, updatedAt, projects, libraryRevision, libraryProjects },
      warnings,
    );
    if (this.file.isUnread) return catalog;
    return keepOnFailedWrite(catalog, this.writeBoth(catalog), CATALOG_NAME, warnings);
  }

  /** For a change made by the author: a failed write is reported. */
  write(catalog: CatalogRegistry): Promise<CatalogRegistry> {
    return this.writeBoth({ ...catalog, updatedAt: this.options.now() });
  }

  private async writeBoth(catalog: CatalogRegistry): Promise<CatalogRegistry> {
    const written = await this.file.write(catalog);
    // The registry itself is saved; the backup catches up with the next change.
    await this.backup.write(written).catch(() => {});
    return written;
  }
}

/** The registry file of novels. It has no backup: a damaged one is rebuilt from the folders. */
export class LongRegistryFile {
  private readonly options: RegistryFileOptions;
  private readonly file: WorkspaceRecord<LongProjectRegistry>;

  constructor(options: RegistryFileOptions) {
    this.options = options;
    this.file = new WorkspaceRecord(LONG_PROJECT_REGISTRY_FILE, longProjectRegistrySchema, options);
  }

  async readOrSetAside(warnings: string[]): Promise<LongProjectRegistry | null> {
    const stored = await this.file.readOrSetAside((backup) =>
      warnings.push(`${NOVELS_NAME}已损坏并备份：${backup}`),
    );
    if (this.file.isUnread) warnings.push(`${NOVELS_NAME}${UNREAD}`);
    return stored;
  }

  /** Updates the file to match a scan. Writes only on a difference, and never fails. */
  async follow(
    stored: LongProjectRegistry | null,
    projects: LongProjectRegistry["projects"],
    warnings: string[],
  ): Promise<LongProjectRegistry> {
    if (stored && syncEqual(stored.projects, projects)) return stored;
    const fallback = stored ?? this.registryOf([]);
    const novels = parseLongRegistryValue(this.registryOf(projects), fallback, warnings);
    if (this.file.isUnread) return novels;
    return keepOnFailedWrite(novels, this.file.write(novels), NOVELS_NAME, warnings);
  }

  /** For a change made by the author: a failed write is reported. */
  write(projects: LongProjectRegistry["projects"]): Promise<LongProjectRegistry> {
    return this.file.write(this.registryOf(projects));
  }

  private registryOf(projects: LongProjectRegistry["projects"]): LongProjectRegistry {
    return { schemaVersion: 1, updatedAt: this.options.now(), projects };
  }
}

const CATALOG_NAME = "创作空间及技能/素材注册表";
const NOVELS_NAME = "长篇注册表";
const UNREAD = "暂时无法读取，原文件未改动；作品不受影响，但排列顺序可能不同。";

const EMPTY_REGISTRY: CatalogRegistry = {
  schemaVersion: 1,
  updatedAt: "1970-01-01T00:00:00.000Z",
  projects: [],
  libraryRevision: 0,
  libraryProjects: [],
};

/**
 * A registry can be rebuilt from the folders, so a failed write, as on a full disk, is only a
 * warning: the value in memory is used, and the next scan writes it.
 */
async function keepOnFailedWrite<T>(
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

/** Drops the libraries when they make the registry invalid, so that the works still open. */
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
