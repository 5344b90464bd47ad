import * as v from "valibot";
import { DEFAULT_LIBRARY_AGENT_SETTINGS } from "@/domain/catalog/agent/defaults";
import {
  type LibraryAgentSettings,
  LibraryAgentSettingsSchema,
} from "@/domain/catalog/agent/settings";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { readValidatedJson } from "@/storage/files/validated-json";
import type { LibraryFiles } from "@/storage/libraries/transactions/commit";

const SETTINGS_PATH = "config/library-agent-settings.json";
const SETTINGS_QUEUE_KEY = "__library_agent_settings__";

const libraryAgentSettingsFileSchema = v.strictObject({
  schemaVersion: v.literal(1),
  settings: LibraryAgentSettingsSchema,
});

export interface LibraryAgentSettingsOptions extends LibraryFiles {
  readonly queue: ProjectOperationQueue;
  readonly corruptBackup: CorruptFileBackup;
}

export async function loadLibraryAgentSettings({
  backend,
}: LibraryFiles): Promise<LibraryAgentSettings> {
  if (!(await backend.exists(SETTINGS_PATH))) {
    return parse(LibraryAgentSettingsSchema, DEFAULT_LIBRARY_AGENT_SETTINGS);
  }
  try {
    const file = await readValidatedJson(backend, SETTINGS_PATH, libraryAgentSettingsFileSchema);
    return file.settings;
  } catch (cause) {
    throw new QuillmereError("storage", "资料库智能体配置无法读取，请在设置中恢复默认。", {
      cause,
    });
  }
}

/** A damaged file is set aside, since it may hold prompts that the author wrote. */
export async function saveLibraryAgentSettings(
  options: LibraryAgentSettingsOptions,
  input: LibraryAgentSettings,
): Promise<LibraryAgentSettings> {
  const { writer, queue, corruptBackup } = options;
  const settings = parse(LibraryAgentSettingsSchema, input);
  await queue.enqueue(SETTINGS_QUEUE_KEY, async () => {
    await loadLibraryAgentSettings(options).catch(() => corruptBackup.move(SETTINGS_PATH));
    const file = { schemaVersion: 1, settings };
    await writer.writeJson(SETTINGS_PATH, file, libraryAgentSettingsFileSchema);
  });
  return settings;
}
