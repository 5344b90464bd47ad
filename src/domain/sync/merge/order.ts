import { syncEqual } from "@/domain/sync/canonical-json";

/**
 * Merges the order of two changed lists, the same way on both devices. An added id follows the one
 * that it followed on its own side. Undefined when both have moved the ids that they share, each in
 * its own way; a preferred order decides that.
 */
export function mergedOrder(
  base: readonly string[],
  local: readonly string[],
  remote: readonly string[],
  preferred?: readonly string[],
): readonly string[] | undefined {
  const [inLocal, inRemote] = [new Set(local), new Set(remote)];
  const isShared = (id: string) => inLocal.has(id) && inRemote.has(id);
  const [before, here, there] = [base, local, remote].map((ids) => ids.filter(isShared));
  const shared = movedOrder(before ?? [], here ?? [], there ?? []) ?? preferred?.filter(isShared);
  if (shared === undefined) return undefined;

  const [localRuns, remoteRuns] = [runsOf(local, isShared), runsOf(remote, isShared)];
  const order: string[] = [];
  for (const anchor of [null, ...shared]) {
    if (anchor !== null) order.push(anchor);
    const runs = [localRuns.get(anchor) ?? [], remoteRuns.get(anchor) ?? []];
    order.push(...runs.sort(([a = ""], [b = ""]) => (a < b ? -1 : 1)).flat());
  }
  return order;
}

/** The order that one side has changed, or that both have. */
function movedOrder(base: readonly string[], local: readonly string[], remote: readonly string[]) {
  if (syncEqual(local, remote) || syncEqual(base, remote)) return local;
  return syncEqual(base, local) ? remote : undefined;
}

/** The ids that only one side has, by the shared id before them. Null stands for the beginning. */
function runsOf(ids: readonly string[], isShared: (id: string) => boolean) {
  const runs = new Map<string | null, string[]>();
  let anchor: string | null = null;
  for (const id of ids) {
    if (isShared(id)) anchor = id;
    else runs.set(anchor, [...(runs.get(anchor) ?? []), id]);
  }
  return runs;
}
