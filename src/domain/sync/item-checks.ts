import { parse } from "@/domain/core/schema";
import { type SyncItem, syncItemSchema } from "./item";
import { parseSyncModelEntry, SYNC_MODEL_SECRET_FILE } from "./models/item";

/** Hidden names, temporary files, backups of damaged files, and what belongs to one device. */
const LOCAL_ONLY =
  /(?:^|\/)\.|\.tmp-|\.corrupt-|(?:^|\/)(?:agent|transactions|conversation-data|mobile-legacy|(?:conversation|conversation-migration|conversation-maintenance|agent-resources|mobile-reference-migration)\.json)(?:\/|$)/;

const SYNCED = /\.md$|^(?:quillmere|long\/index|long\/ledger\/[A-Za-z0-9_-]+)\.json$/;

/** Whether a file of a project's folder takes part in sync. */
export function safeSyncFile(path: string): boolean {
  return SYNCED.test(path) && !LOCAL_ONLY.test(path);
}

/** The check that every item passes before it is merged or written. */
export function checkedSyncItem(value: unknown): SyncItem {
  const item = parse(syncItemSchema, value);
  const isModel = item.kind === "model-config";
  const isAllowed = (path: string) =>
    safeSyncFile(path) || (isModel && path === SYNC_MODEL_SECRET_FILE);
  if (!item.files["quillmere.json"] || !Object.keys(item.files).every(isAllowed)) {
    throw unsupportedFiles();
  }
  if (isModel) parseSyncModelEntry(item);
  return item;
}

/** Refuses a model where only works, libraries and groups may arrive. */
export function assertProjectSyncItem(item: SyncItem): void {
  if (item.kind === "model-config") throw unsupportedFiles();
}

export function projectSyncItems(items: readonly SyncItem[]): readonly SyncItem[] {
  for (const item of items) assertProjectSyncItem(item);
  return items;
}

function unsupportedFiles(): Error {
  return new Error("同步作品包含不受支持的文件。");
}
