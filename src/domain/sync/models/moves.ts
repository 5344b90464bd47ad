import { sameSyncContent } from "@/domain/sync/content";
import { isModelKey, type SyncItem, syncKey } from "@/domain/sync/item";
import type { SyncIssue, SyncMetadata } from "@/domain/sync/metadata";
import type { SyncInventory } from "@/domain/sync/ports";
import type { MovedModel } from "@/domain/sync/status";
import { syncModelAddress } from "./item";

/**
 * The addresses to which other devices have moved this device's model. Whoever can write to the
 * storage could lead every prompt to a server of their own, so the author is shown them first.
 */
export function movedModelAddresses({
  local,
  versions,
}: Pick<SyncIssue, "local" | "versions">): readonly string[] {
  const address = syncModelAddress(local);
  if (address === null) return [];
  const others = versions.flatMap(({ item }) => syncModelAddress(item) ?? []);
  return [...new Set(others.filter((other) => other !== address))];
}

/** This device's models that would get another address if these items replaced them. */
export function movedModels(
  locals: readonly SyncItem[],
  items: readonly SyncItem[],
): readonly MovedModel[] {
  const byKey = new Map(locals.map((item) => [syncKey(item), item]));
  return items.flatMap((item) => {
    const address = syncModelAddress(item);
    const local = byKey.get(syncKey(item));
    if (address === null || !local || syncModelAddress(local) === address) return [];
    return [{ title: local.title, address }];
  });
}

/**
 * The models that an initialisation leaves as they are, since they were changed here after the last
 * sync. One that the source has moved meanwhile is not among them: the author is asked about it.
 */
export function modelsChangedHere(
  { items: locals, issues }: SyncInventory,
  baselines: SyncMetadata["baselines"],
  items: readonly SyncItem[],
): ReadonlySet<string> {
  const byKey = new Map(locals.map((item) => [syncKey(item), item]));
  const unreadable = new Set(issues.map(({ key }) => key));
  const isKept = (item: SyncItem) => {
    const key = syncKey(item);
    const local = byKey.get(key);
    if (!local) return unreadable.has(key);
    if (sameSyncContent(local, item)) return false;
    const synced = baselines[key]?.item ?? null;
    const isMovedThere =
      !sameSyncContent(synced, item) && syncModelAddress(item) !== syncModelAddress(local);
    return !sameSyncContent(synced, local) && !isMovedThere;
  };
  const models = items.filter((item) => isModelKey(syncKey(item)));
  return new Set(models.filter(isKept).map(syncKey));
}
