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
  readonly initial: T;
  /** Migrates the format of any earlier version. */
  migrate(stored: unknown): T;
  readonly damagedWarning: string;
  readonly refusal: string;
}

const MODELS: SettingsFile<ModelSettings> = {
  path: MODEL_FILE_NAME,
  schema: modelSettingsSchema,
  initial: DEFAULT_MODEL_SETTINGS,
  migrate: migrateStoredModelSettings,
  damagedWarning: "模型配置已损坏，已备份并恢复默认配置。",
  refusal: "模型配置无效，无法保存。",
};

const PREFERENCES: SettingsFile<UserPreferences> = {
  path: PREFERENCES_FILE_NAME,
  schema: userPreferencesSchema,
  initial: DEFAULT_USER_PREFERENCES,
  migrate: migrateStoredUserPreferences,
  damagedWarning: "个人偏好已损坏，已备份并恢复默认设置。",
  refusal: "个人偏好无效，无法保存。",
};

interface SettingsFilesOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
}

/** The files of model settings and preferences. Callers hold the lock of the root files. */
export class SettingsFiles {
  private readonly options: SettingsFilesOptions;

  constructor(options: SettingsFilesOptions) {
    this.options = options;
  }

  async load(warnings: string[]) {
    return {
      modelSettings: await this.open(MODELS, warnings),
      preferences: await this.open(PREFERENCES, warnings),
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
    await this.save(MODELS, settings);
  }

  async savePreferences(preferences: UserPreferences): Promise<void> {
    await this.save(PREFERENCES, preferences);
  }

  private async open<T>(file: SettingsFile<T>, warnings: string[]): Promise<T> {
    const { backend, corruptBackup } = this.options;
    if (!(await backend.exists(file.path))) return this.trySave(file, file.initial);
    const text = await backend.read(file.path);
    const opened = settingsIn(text, file);
    if (opened === null) {
      await corruptBackup.move(file.path);
      warnings.push(file.damagedWarning);
      return this.trySave(file, file.initial);
    }
    return opened.isOlder ? this.trySave(file, opened.settings) : opened.settings;
  }

  /** A failed write, as on a full disk, must not stop the start; the next start tries again. */
  private trySave<T>(file: SettingsFile<T>, settings: T): Promise<T> {
    return this.save(file, settings).catch(() => settings);
  }

  private async save<T>({ path, schema, refusal }: SettingsFile<T>, settings: T): Promise<T> {
    try {
      return await this.options.writer.writeJson(path, settings, schema);
    } catch (failure) {
      if (!(failure instanceof SchemaValidationError)) throw failure;
      throw new QuillmereError("storage", refusal, { cause: failure });
    }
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
