/*
 * Reads, saves and resets the web search settings in one JSON file, with the defaults in place of
 * a missing file. Public methods run their whole task in one queue, and the private ones do the
 * work inside it without queueing again. A corrupt file is a result of reading, not an error; it
 * blocks saving until a reset has moved it aside. A save that fails tries to bring back the
 * settings from before.
 */
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
import {
  DEFAULT_WEB_SEARCH_SETTINGS,
  WEB_SEARCH_SETTINGS_SCHEMA_VERSION,
  type WebSearchSettings,
  WebSearchSettingsFileSchema,
} from "@/domain/web-search/settings";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { InvalidWorkspaceJsonError, readValidatedJson } from "@/storage/files/validated-json";

const WEB_SEARCH_SETTINGS_PATH = "config/web-search.json";

/**
 * A corrupt file comes without settings, so a caller must check the status before it can use any.
 */
export type WebSearchSettingsReadResult =
  | { readonly status: "ready"; readonly settings: WebSearchSettings }
  | { readonly status: "corrupt" };

interface SettingsFiles {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
}

/** The settings file, which never holds a key. A corrupt one is kept until the author resets it. */
export class FileWebSearchSettingsRepository {
  /**
   * Each instance has its own queue, so tasks are put in order only among the calls to one
   * instance.
   */
  private readonly queue = new ProjectOperationQueue();

  constructor(private readonly files: SettingsFiles) {}

  read(): Promise<WebSearchSettingsReadResult> {
    // Waiting in the queue keeps a reader from seeing a failed save before its old settings are
    // restored.
    return this.withLock(() => this.readFile());
  }

  save(settings: WebSearchSettings): Promise<WebSearchSettings> {
    return this.withLock(async () => {
      // This read gives the settings to go back to, and refuses the save if the file is corrupt,
      // so that a save can't overwrite it.
      const previous = requireSettings(await this.readFile());
      return this.writeFile(settings).catch(async (failure) => {
        await this.restore(previous).catch(() => {}); // the first failure is reported
        throw failure;
      });
    });
  }

  resetToDefaults(): Promise<WebSearchSettings> {
    return this.withLock(async () => {
      if ((await this.readFile()).status === "corrupt") {
        // The backup must succeed first. If it fails, the defaults are not written and the corrupt
        // file isn't replaced.
        await this.files.corruptBackup.move(WEB_SEARCH_SETTINGS_PATH).catch((failure) => {
          throw wrapStorageError(failure, "联网搜索配置文件无法备份，未做任何修改。");
        });
      }
      return this.writeFile(DEFAULT_WEB_SEARCH_SETTINGS);
    });
  }

  /**
   * A task must not call a public method of this class: that call would wait in the queue behind
   * the very task that awaits it.
   */
  private withLock<T>(task: () => Promise<T>): Promise<T> {
    return this.queue.enqueue("__web_search_settings__", task);
  }

  /** A write can fail after it has replaced the file, while its caller puts the old key back. */
  private async restore(previous: WebSearchSettings): Promise<void> {
    // Say a save of B over A fails. If the file still holds A, the texts are equal and nothing is
    // written; if it already holds B, or is corrupt, A is written again.
    const current = await this.readFile();
    const isUnchanged =
      current.status === "ready" && JSON.stringify(current.settings) === JSON.stringify(previous);
    if (!isUnchanged) await this.writeFile(previous);
  }

  private async readFile(): Promise<WebSearchSettingsReadResult> {
    const { backend } = this.files;
    try {
      const { settings } = (await backend.exists(WEB_SEARCH_SETTINGS_PATH))
        ? await readValidatedJson(backend, WEB_SEARCH_SETTINGS_PATH, WebSearchSettingsFileSchema)
        : { settings: DEFAULT_WEB_SEARCH_SETTINGS };
      return { status: "ready", settings };
    } catch (failure) {
      // Only invalid content counts as corrupt. A device that fails to read must be reported as an
      // error, or a reset would move a good file away.
      if (failure instanceof InvalidWorkspaceJsonError) return { status: "corrupt" };
      throw wrapStorageError(failure, "联网搜索配置读取失败，请重试。");
    }
  }

  private async writeFile(settings: WebSearchSettings): Promise<WebSearchSettings> {
    const file = { schemaVersion: WEB_SEARCH_SETTINGS_SCHEMA_VERSION, settings };
    const stored = await this.files.writer
      .writeJson(WEB_SEARCH_SETTINGS_PATH, file, WebSearchSettingsFileSchema)
      .catch((failure) => {
        throw wrapStorageError(failure, "联网搜索配置保存失败，请重试。");
      });
    // Callers get the settings that the writer returned for the file, not the object they passed
    // in.
    return stored.settings;
  }
}

export function requireSettings(result: WebSearchSettingsReadResult): WebSearchSettings {
  if (result.status === "ready") return result.settings;
  throw new QuillmereError("storage", "联网搜索配置文件损坏，请先恢复默认设置。");
}
