import { QuillmereError } from "@/domain/core/app-error";
import {
  CONVERSATION_DATA_DIRECTORY,
  CONVERSATION_MAINTENANCE_FILE,
  CONVERSATION_MIGRATION_FILE,
} from "@/storage/conversations/layout";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { WORKSPACE_ROOT } from "@/storage/files/backend/file-tree-paths";
import { SYNC_METADATA_FILE } from "@/storage/sync/settings/metadata-store";
import { LEGACY_WORKSPACE_IMPORT_MARKER_FILE } from "@/storage/workspace/legacy/import";
import {
  APPEND_INTENT_FILE_NAME,
  CONVERSATION_FILE_NAME,
  DOCUMENT_FILE_NAME,
  FIRST_IMPORT_DIGEST_FILE_NAME,
  NEXT_IMPORT_FILE_NAME,
} from "@/storage/workspace/legacy/root-files";

export const INITIALIZATION_ROOT = "device-sync-initialize";
/** The new data, laid out like the workspace's root. */
export const STAGING_TREE = `${INITIALIZATION_ROOT}/next`;
/** The old data, until the swap is committed. */
export const DISPLACED_TREE = `${INITIALIZATION_ROOT}/old`;
export const INITIALIZATION_INTENT = "config/device-sync-initialize-intent.json";

export const PROJECTS_ROOT = "catalog-projects";

/** What every intent lists. */
export const REQUIRED_TARGETS: readonly string[] = [
  PROJECTS_ROOT,
  "catalog-registry.json",
  "catalog-registry.json.bak",
  "long-project-registry.json",
  "workspace-session.json",
  DOCUMENT_FILE_NAME,
  CONVERSATION_FILE_NAME,
  APPEND_INTENT_FILE_NAME,
  "device-sync-recovery",
  LEGACY_WORKSPACE_IMPORT_MARKER_FILE,
  SYNC_METADATA_FILE,
];

/** Those that the new data always has. The others are only moved away. */
export const REPLACED_TARGETS: readonly string[] = [
  PROJECTS_ROOT,
  DOCUMENT_FILE_NAME,
  CONVERSATION_FILE_NAME,
  LEGACY_WORKSPACE_IMPORT_MARKER_FILE,
  SYNC_METADATA_FILE,
];

/** All that an initialisation replaces. Intents of earlier versions lack the last five. */
const FIXED_TARGETS: readonly string[] = [
  ...REQUIRED_TARGETS,
  CONVERSATION_DATA_DIRECTORY,
  CONVERSATION_MIGRATION_FILE,
  CONVERSATION_MAINTENANCE_FILE,
  // Left in place, these two would have the empty root text imported as a work.
  NEXT_IMPORT_FILE_NAME,
  FIRST_IMPORT_DIGEST_FILE_NAME,
];

/** A fixed target, or a backup or temporary file of one at the root. */
export function isTargetPath(path: string): boolean {
  if (FIXED_TARGETS.includes(path)) return true;
  return (
    !path.includes("/") &&
    FIXED_TARGETS.some(
      (target) => path.startsWith(`${target}.corrupt-`) || path.startsWith(`${target}.tmp-`),
    )
  );
}

export async function targets(backend: FileTreeBackend): Promise<readonly string[]> {
  const names = (await backend.listStrict(WORKSPACE_ROOT)).map(({ name }) => name);
  return [...new Set([...FIXED_TARGETS, ...names.filter(isTargetPath)])];
}

export async function assertNoPendingInitialization(backend: FileTreeBackend): Promise<void> {
  if (await backend.exists(INITIALIZATION_INTENT)) throw unfinishedInitialization();
}

export function unfinishedInitialization(): QuillmereError {
  return new QuillmereError("storage", "本机初始化尚未完成，请重启应用恢复。");
}
