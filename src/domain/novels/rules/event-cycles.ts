import type { LongEventConnection } from "@/domain/novels/plot";

/** Whether the "before" connections have a cycle, by topological sorting. */
export function hasBeforeCycle(
  eventIds: readonly string[],
  connections: readonly LongEventConnection[],
): boolean {
  const precedingCounts = new Map(eventIds.map((id) => [id, 0]));
  const followers = new Map<string, string[]>();
  for (const { type, sourceEventId, targetEventId } of connections) {
    const preceding = precedingCounts.get(targetEventId);
    if (type !== "before" || preceding === undefined || !precedingCounts.has(sourceEventId)) {
      continue;
    }
    precedingCounts.set(targetEventId, preceding + 1);
    const others = followers.get(sourceEventId);
    if (others) others.push(targetEventId);
    else followers.set(sourceEventId, [targetEventId]);
  }

  const free = eventIds.filter((id) => precedingCounts.get(id) === 0);
  for (const id of free) {
    for (const follower of followers.get(id) ?? []) {
      const preceding = (precedingCounts.get(follower) ?? 0) - 1;
      precedingCounts.set(follower, preceding);
      if (preceding === 0) free.push(follower);
    }
  }
  return free.length !== eventIds.length;
}
