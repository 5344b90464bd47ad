import { grouped } from "@/domain/core/lists/grouped";
import { syncEqual } from "./canonical-json";
import { sameSyncContent } from "./content";
import type { SyncItem } from "./item";
import type { SyncBaseline, SyncHistoryEntry, SyncMetadata } from "./metadata";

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
  const kept = new Set([
    ...compactSyncHistory(metadata.history, synced),
    ...compactSyncHistory(metadata.history, local),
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
