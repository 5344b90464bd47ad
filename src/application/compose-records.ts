/*
 * Lists, by group, the stored files that can be replaced as a whole, each with the function that
 * reads it. Files with a repository or store are read through it, two JSON files are checked
 * against their schema, and the rest are read as plain text. `ReplaceableRecords` receives the
 * list with the backend and the backup for corrupt files.
 */
import { analysisDataSchema } from "@/domain/analysis/records";
import type { Schema } from "@/domain/core/schema";
import { modelUsageLedgerSchema } from "@/domain/models/usage-ledger";
import { ANALYSIS_DATA_PATH } from "@/storage/analysis/repository";
import { ReplaceableRecords } from "@/storage/files/replaceable-records";
import { readValidatedJson } from "@/storage/files/validated-json";
import { MODEL_USAGE_FILE_NAME } from "@/storage/models/usage-ledger";
import { CONVERSATION_SYNC_STATE_PATH } from "@/storage/sync/conversations/state-store";
import { readStoredMetadata, SYNC_METADATA_FILE } from "@/storage/sync/settings/metadata-store";
import { SYNC_WRITE_INTENT } from "@/storage/sync/write-intent";
import { AGENT_TEAM_CATALOG_PATH } from "@/storage/teams/repository";
import { DOCUMENT_FILE_NAME } from "@/storage/workspace/legacy/root-files";
import type { AppStorage } from "./compose-storage";

export function composeRecords({
  files,
  agentTeams,
  conversationSyncState,
}: AppStorage): ReplaceableRecords {
  const { backend, corruptBackup } = files;
  // Makes an entry for a JSON file that is read here directly, without its repository.
  const jsonFile = (path: string, schema: Schema<unknown>) => ({
    path,
    // A file that does not exist yields false before any validation, so a new device without
    // analysis or usage data is no failure.
    read: async () => (await backend.exists(path)) && readValidatedJson(backend, path, schema),
  });
  return new ReplaceableRecords(backend, corruptBackup, {
    rootText: [{ path: DOCUMENT_FILE_NAME, read: () => backend.read(DOCUMENT_FILE_NAME) }],
    teams: [{ path: AGENT_TEAM_CATALOG_PATH, read: () => agentTeams.load() }],
    analysis: [jsonFile(ANALYSIS_DATA_PATH, analysisDataSchema)],
    usage: [jsonFile(MODEL_USAGE_FILE_NAME, modelUsageLedgerSchema)],
    sync: [
      { path: SYNC_METADATA_FILE, read: () => readStoredMetadata(files) },
      { path: CONVERSATION_SYNC_STATE_PATH, read: () => conversationSyncState.read() },
      // While it can't be read, no work takes any text.
      { path: SYNC_WRITE_INTENT, read: () => backend.read(SYNC_WRITE_INTENT) },
    ],
  });
}
