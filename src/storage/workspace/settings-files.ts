import { QuillmereError } from "@/domain/core/app-error";
import { parse, type Schema, SchemaValidationError, safeParse } from "@/domain/core/schema";
import {
  DEFAULT_MODEL_SETTINGS,
  type ModelSettings,
  modelSettingsSchema,
} from "@/domain/models/settings";
import { migrateStoredModelSettings } from "@/domain/models/settings-migration";
import {
  DEFAULT_USER_PREFERENCES,
  migrateStoredUserPreferences,
  type UserPreferences,
  userPreferencesSchema,
} from "@/domain/preferences/preferences";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { InvalidWorkspaceJsonError, readValidatedJson } from "@/storage/files/validated-json";

export const MODEL_FILE_NAME = "model.json";
export const PREFERENCES_FILE_NAME = "preferences.json";

interface SettingsFile<T> {
  readonly path: string;
  readonly schema: Schema<T>;
  /** At the first start. */
  readonly initial: T;
  /** In place of settings that can't be read. */
  readonly substitute: T;
  /** Migrates the format of any earlier version. */
  migrate(stored: unknown): T;
  /** For the author. */
  readonly name: string;
  readonly damagedWarning: string;
}

const MODELS: SettingsFile<ModelSettings> = {
  path: MODEL_FILE_NAME,
  schema: modelSettingsSchema,
  initial: DEFAULT_MODEL_SETTINGS,
  substitute: DEFAULT_MODEL_SETTINGS,
  migrate: migrateStoredModelSettings,
  name: "模型配置",
  damagedWarning: "模型配置已损坏，已备份并恢复默认配置。",
};

const PREFERENCES: SettingsFile<UserPreferences> = {
  path: PREFERENCES_FILE_NAME,
  schema: userPreferencesSchema,
  initial: DEFAULT_USER_PREFERENCES,
  // The author may have chosen to approve each change.
  substitute: { ...DEFAULT_USER_PREFERENCES, permissionMode: "request-approval" },
  migrate: migrateStoredUserPreferences,
  name: "个人偏好",
  damagedWarning: "个人偏好已损坏，已备份并恢复默认设置。",
};

interface SettingsFilesOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
  /** Called before lost model settings are replaced by the defaults. */
  beforeModelReset(): Promise<void>;
}

/** The files of model settings and preferences. Callers hold the lock of the root files. */
export class SettingsFiles {
  private readonly models: SettingsRecord<ModelSettings>;
  private readonly preferences: SettingsRecord<UserPreferences>;

  constructor(private readonly options: SettingsFilesOptions) {
    this.models = new SettingsRecord(MODELS, options, options.beforeModelReset);
    this.preferences = new SettingsRecord(PREFERENCES, options);
  }

  async load(warnings: string[]) {
    return {
      modelSettings: await this.models.load(warnings),
      preferences: await this.preferences.load(warnings),
    };
  }

  /** Fails on a damaged file instead of resetting it: the caller would overwrite the author's models. */
  async readModelSettings(): Promise<ModelSettings> {
    const { backend } = this.options;
    if (!(await backend.exists(MODELS.path))) return MODELS.initial;
    try {
      return await readValidatedJson(backend, MODELS.path, MODELS.schema);
    } catch (failure) {
      if (!(failure instanceof InvalidWorkspaceJsonError)) throw failure;
      throw new QuillmereError("storage", "模型配置已损坏，已停止同步以保护数据。", {
        cause: failure,
      });
    }
  }

  async saveModelSettings(settings: ModelSettings): Promise<void> {
    await this.models.save(settings);
  }

  async savePreferences(preferences: UserPreferences): Promise<void> {
    await this.preferences.save(preferences);
  }
}

class SettingsRecord<T> {
  /** What was last read or saved, for a reload whose read fails. */
  private loaded: T | undefined;
  /**
   * The app runs on defaults, which must not replace what the device failed to read. That lasts until
   * the app is opened again: a later load may succeed without reaching the screen.
   */
  private isUnread = false;

  constructor(
    private readonly file: SettingsFile<T>,
    private readonly options: SettingsFilesOptions,
    private readonly beforeReset = async () => {},
  ) {}

  /** A failing device keeps the author from these settings, not from the works. */
  async load(warnings: string[]): Promise<T> {
    try {
      this.loaded = await this.open(warnings);
      return this.loaded;
    } catch {
      if (this.loaded !== undefined) return this.loaded;
      this.isUnread = true;
      warnings.push(
        `${this.file.name}暂时无法读取，已使用默认设置；原文件未改动，请重新打开应用。`,
      );
      return this.file.substitute;
    }
  }

  async save(settings: T): Promise<void> {
    const { path, schema, name } = this.file;
    if (this.isUnread) {
      throw new QuillmereError("storage", `${name}尚未读取，不能保存修改；请重新打开应用后重试。`);
    }
    try {
      this.loaded = await this.options.writer.writeJson(path, settings, schema);
    } catch (failure) {
      if (!(failure instanceof SchemaValidationError)) throw failure;
      throw new QuillmereError("storage", `${name}无效，无法保存。`, { cause: failure });
    }
  }

  private async open(warnings: string[]): Promise<T> {
    const { backend, corruptBackup } = this.options;
    const { path, initial, substitute, damagedWarning } = this.file;
    const text = (await backend.exists(path)) ? await backend.read(path) : null;
    const opened = text === null ? null : settingsIn(text, this.file);
    if (opened !== null) return opened.isOlder ? this.write(opened.settings) : opened.settings;
    await this.beforeReset();
    if (text === null) return this.write(initial);
    await corruptBackup.move(path);
    warnings.push(damagedWarning);
    return this.write(substitute);
  }

  /** A failed write, as on a full disk, must not stop the start; the next start tries again. */
  private write(settings: T): Promise<T> {
    return this.options.writer
      .writeJson(this.file.path, settings, this.file.schema)
      .catch(() => settings);
  }
}

/** Null for a damaged text. */
function settingsIn<T>(
  text: string,
  { schema, migrate }: SettingsFile<T>,
): { readonly settings: T; readonly isOlder: boolean } | null {
  try {
    const stored: unknown = JSON.parse(text);
    const current = safeParse(schema, stored);
    if (current.success) return { settings: current.output, isOlder: false };
    return { settings: parse(schema, migrate(stored)), isOlder: true };
  } catch {
    return null; // not JSON, or of no known version
  }
}
