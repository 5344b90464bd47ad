/*
 * Loads and changes the agent team catalog, one JSON file that also holds the settings of the
 * built-in manager subagents. Without that file, a load builds the catalog from the defaults and,
 * if there is one, the older settings file. Both kinds of change wait in one queue, load the
 * current catalog there, and write it back whole. A load that fails therefore ends a change before
 * its write.
 */
import * as v from "valibot";
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import {
  type AgentTeamCatalogSnapshot,
  AgentTeamCatalogSnapshotSchema,
  defaultAgentTeamCatalog,
} from "@/domain/teams/catalog";
import {
  type LibraryManagerSettings,
  libraryManagerSettingsFileSchema,
  libraryManagerSettingsSchema,
} from "@/domain/teams/manager-settings";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { readValidatedJson } from "@/storage/files/validated-json";

export const AGENT_TEAM_CATALOG_PATH = "config/agent-team-catalog.json";
/** Read only while there is no catalog file, and never written. */
export const OLD_MANAGER_SETTINGS_PATH = "config/library-manager-settings.json";

/**
 * Checks the file both when it is read and when it is written. Being strict, it refuses unknown
 * keys beside these two.
 */
const agentTeamFileSchema = v.strictObject({
  schemaVersion: v.literal(1),
  catalog: AgentTeamCatalogSnapshotSchema,
});

interface CatalogFiles {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
}

/** The catalog file. While it can't be read, nothing overwrites it. */
export class FileAgentTeamRepository {
  constructor(
    private readonly files: CatalogFiles,
    private readonly queue: ProjectOperationQueue,
  ) {}

  /** Takes no lock: a write replaces the file in one move. */
  async load(): Promise<AgentTeamCatalogSnapshot> {
    const { backend } = this.files;
    if (await backend.exists(AGENT_TEAM_CATALOG_PATH)) {
      const file = readValidatedJson(backend, AGENT_TEAM_CATALOG_PATH, agentTeamFileSchema);
      // The promise is awaited only here, so the handler catches every failure of the read, not
      // just invalid JSON.
      return (await file.catch(failWith("智能体团队配置无法读取，原文件已保留。"))).catalog;
    }
    const catalog = defaultAgentTeamCatalog();
    if (!(await backend.exists(OLD_MANAGER_SETTINGS_PATH))) return catalog;
    const { settings } = await this.readOldSettings().catch(
      failWith("资料库管理子智能体配置无法读取，请在设置中恢复默认。"),
    );
    // Nothing is saved here. The older settings reach the catalog file with the first change,
    // which writes what this returns.
    return { ...catalog, builtinSubagents: settings };
  }

  /** The change may throw to refuse. */
  update(
    change: (catalog: AgentTeamCatalogSnapshot) => AgentTeamCatalogSnapshot,
  ): Promise<AgentTeamCatalogSnapshot> {
    // The load must be inside the lock: two changes that started from the same catalog would each
    // drop the other's. It takes no lock itself, so it can't wait for this task.
    return this.withLock(async () => this.write(change(await this.load())));
  }

  async saveBuiltins(settings: LibraryManagerSettings): Promise<LibraryManagerSettings> {
    // Invalid settings are refused before the task is queued, so they can't cause the older file
    // to be moved.
    const builtinSubagents = parse(libraryManagerSettingsSchema, settings);
    return this.withLock(async () => {
      // This comes before the load, which would otherwise fail on an unreadable older file and
      // make the reset to defaults impossible.
      await this.moveUnreadableOldSettingsAside();
      await this.write({ ...(await this.load()), builtinSubagents });
      return builtinSubagents;
    });
  }

  private withLock<T>(task: () => Promise<T>): Promise<T> {
    return this.queue.enqueue("__agent_teams__", task);
  }

  private async write(changed: AgentTeamCatalogSnapshot): Promise<AgentTeamCatalogSnapshot> {
    // A catalog that breaks the schema fails here with the parser's own error, without the advice
    // to retry that a failed write gives.
    const catalog = parse(AgentTeamCatalogSnapshotSchema, changed);
    await this.files.writer
      .writeJson(AGENT_TEAM_CATALOG_PATH, { schemaVersion: 1, catalog }, agentTeamFileSchema)
      .catch((failure) => {
        throw wrapStorageError(failure, "智能体团队配置保存失败，请重试。");
      });
    return catalog;
  }

  private async moveUnreadableOldSettingsAside(): Promise<void> {
    const { backend, corruptBackup } = this.files;
    // Once a catalog exists, the older file is not read, so its state can't hinder the save.
    if (await backend.exists(AGENT_TEAM_CATALOG_PATH)) return;
    if (!(await backend.exists(OLD_MANAGER_SETTINGS_PATH))) return;
    // A readable file stays where it is. If the move fails, the save ends before it writes
    // anything.
    await this.readOldSettings().catch(() => corruptBackup.move(OLD_MANAGER_SETTINGS_PATH));
  }

  private readOldSettings() {
    const { backend } = this.files;
    return readValidatedJson(backend, OLD_MANAGER_SETTINGS_PATH, libraryManagerSettingsFileSchema);
  }
}

/**
 * Makes a handler for `catch`. As it returns `never`, the awaited value keeps the type of the
 * successful read.
 */
function failWith(message: string): (cause: unknown) => never {
  return (cause) => {
    throw new QuillmereError("storage", message, { cause });
  };
}
