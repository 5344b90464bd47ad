import { grouped } from "@/domain/core/lists/grouped";
import { syncEqual } from "./canonical-json";
import { isJsonFile, sameSyncContent } from "./content";
import type { SyncItem } from "./item";
import type { SyncBaseline, SyncHistoryEntry, SyncMetadata } from "./metadata";
import { SYNC_MODEL_SECRET_FILE } from "./models/item";

const SYNC_HISTORY_VERSIONS_PER_ITEM = 1;

/**
 * Each ancestor is a whole item, so without a limit every sync would add a novel to the metadata.
 * One is needed only to merge with a device that synced at the same time as this one. If it is
 * gone by then, the author is asked instead.
 */
const ANCESTORS_PER_ITEM = 2;

/**
 * `unsettled` holds the local items that may differ from their baseline. One can be a download whose
 * run broke off, and the version that it replaced must not give way to a copy of that download.
 * The history of an `unreadable` item is kept whole, since there is nothing to compare it with.
 */
export function compactSyncMetadata(
  metadata: SyncMetadata,
  unsettled: ReadonlyMap<string, SyncItem | null> = new Map(),
  unreadable: ReadonlySet<string> = new Set(),
): SyncMetadata {
  const { baselines } = metadata;
  const ancestors: Record<string, readonly SyncBaseline[]> = {};
  for (const [key, all] of Object.entries(metadata.ancestors)) {
    const earlier = all.filter(({ revision }) => !syncEqual(revision, baselines[key]?.revision));
    if (earlier.length > 0) ancestors[key] = earlier.slice(-ANCESTORS_PER_ITEM);
  }
  const synced = (key: string) => baselines[key]?.item ?? null;
  const local = (key: string) => (unsettled.has(key) ? (unsettled.get(key) ?? null) : synced(key));
  const unique = new Set(onlyCopies(metadata.history, synced));
  const others = metadata.history.filter((entry) => !unique.has(entry));
  const kept = new Set([
    ...unique,
    ...compactSyncHistory(others, synced),
    ...compactSyncHistory(others, local),
    ...metadata.history.filter(({ key }) => unreadable.has(key)),
  ]);
  return { ...metadata, ancestors, history: metadata.history.filter((entry) => kept.has(entry)) };
}

/** Keeps for each key what is most worth restoring: the newest version unlike the current one. */
export function compactSyncHistory(
  history: readonly SyncHistoryEntry[],
  currentItem: (key: string) => SyncItem | null,
): readonly SyncHistoryEntry[] {
  const kept = new Set(
    [...grouped(history, ({ key }) => key)].flatMap(([key, entries]) =>
      versionsToKeep(entries, currentItem(key)),
    ),
  );
  return history.filter((entry) => kept.has(entry));
}

function versionsToKeep(entries: readonly SyncHistoryEntry[], current: SyncItem | null) {
  const differing: SyncHistoryEntry[] = [];
  const same: SyncHistoryEntry[] = [];
  for (const entry of entries) {
    if (differing.length === SYNC_HISTORY_VERSIONS_PER_ITEM) break;
    if (entry.item !== null) (sameSyncContent(entry.item, current) ? same : differing).push(entry);
  }
  const versions = [...differing, ...same].slice(0, SYNC_HISTORY_VERSIONS_PER_ITEM);
  return versions.length > 0 ? versions : entries.slice(0, 1);
}

/** The entries with text that is neither in the published item nor in a newer one of them. */
function onlyCopies(
  history: readonly SyncHistoryEntry[],
  publishedItem: (key: string) => SyncItem | null,
): readonly SyncHistoryEntry[] {
  const kept: SyncHistoryEntry[] = [];
  for (const entry of history) {
    const { key, item, isOnlyCopy } = entry;
    if (!isOnlyCopy || item === null) continue;
    const newer = kept.filter((other) => other.key === key).map((other) => other.item);
    if (hasTextOfItsOwn(item, [publishedItem(key), ...newer])) kept.push(entry);
  }
  return kept;
}

/** Whether the author wrote something in the item that is in none of the others. */
export function hasTextOfItsOwn(item: SyncItem, others: readonly (SyncItem | null)[]): boolean {
  const present = others.filter((other) => other !== null);
  const changed = Object.keys(item.files).filter(
    (path) => !present.some(({ files }) => files[path] === item.files[path]),
  );
  if (changed.length === 0) return false;
  // A long novel has thousands of documents that don't differ.
  const lines = new Set(
    present.flatMap((other) =>
      Object.keys(other.files)
        .filter((path) => other.files[path] !== item.files[path])
        .flatMap((path) => linesIn(other, path)),
    ),
  );
  const own = changed.flatMap((path) => linesIn(item, path)).filter((line) => !lines.has(line));
  // The author may have written on in the same line.
  const known = [...lines];
  return own.some((line) => !known.some((other) => other.includes(line)));
}

/** What a power cut leaves, and nobody has written. */
const DAMAGED_CHARACTERS = /[\0\ufffd]+/g;

/** Of a JSON file, the texts without ids, paths and times. */
function linesIn({ files }: SyncItem, path: string): readonly string[] {
  const text = files[path] ?? "";
  if (!isJsonFile(path)) {
    const lines = text.replace(DAMAGED_CHARACTERS, "").split("\n");
    return lines.filter((line) => line.trim() !== "");
  }
  const texts = text.match(/"(?:[^"\\]|\\.)*"/g) ?? [];
  const isWritten = (one: string) => path === SYNC_MODEL_SECRET_FILE || /[^\w.:/+"-]/.test(one);
  return texts.filter(isWritten).map((one) => one.slice(1, -1));
}
