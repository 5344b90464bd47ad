import { type SyncItem, syncKey } from "@/domain/sync/item";
import type { SyncIssue } from "@/domain/sync/metadata";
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
  { items: locals, issues }: SyncInventory,
  items: readonly SyncItem[],
): readonly MovedModel[] {
  const known = [
    ...locals.map((item) => ({
      key: syncKey(item),
      title: item.title,
      address: syncModelAddress(item),
    })),
    // A model that can't sync, as its key is too long, would be replaced too.
    ...issues.map(({ key, title }) => ({ key, title, address: null })),
  ];
  return items.flatMap((item) => {
    const address = syncModelAddress(item);
    if (address === null) return [];
    const local = known.find(({ key }) => key === syncKey(item));
    const isMove = local !== undefined && local.address !== address;
    return isMove ? [{ title: local.title ?? item.title, address }] : [];
  });
}
