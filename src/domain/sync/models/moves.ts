import type { SyncIssue } from "@/domain/sync/metadata";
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
