import { byId } from "@/domain/core/lists/by-id";
import { seenBefore } from "@/domain/core/lists/distinct";
import { grouped } from "@/domain/core/lists/grouped";
import type { ConversationSyncEntry } from "./records";

/**
 * The order of a session's messages, the same on every device: each after its parent, and of two
 * branches the whole older one first.
 */
export function orderConversationEntries(
  entries: readonly ConversationSyncEntry[],
): readonly ConversationSyncEntry[] {
  const known = byId(entries);
  const sorted = entries.toSorted(
    (a, b) => compareTime(a.createdAt, b.createdAt) || compareUnits(a.id, b.id),
  );
  const children = grouped(sorted, ({ id, parent }) =>
    parent !== null && parent !== id && known.has(parent) ? parent : null,
  );
  const visited = new Set<string>();
  const ordered: ConversationSyncEntry[] = [];
  // A session is one long chain, too deep for recursion.
  const stack = (children.get(null) ?? []).toReversed();
  for (let entry = stack.pop(); entry !== undefined; entry = stack.pop()) {
    if (seenBefore(visited, entry.id)) continue;
    ordered.push(entry);
    for (const child of (children.get(entry.id) ?? []).toReversed()) stack.push(child);
  }
  const onCycles = sorted.filter(({ id }) => !visited.has(id));
  return [...ordered, ...onCycles];
}

/** Two texts for the same instant are ordered as texts, so that no device sees a tie differently. */
export function compareTime(a: string, b: string): number {
  return Date.parse(a) - Date.parse(b) || compareUnits(a, b);
}

/** `now`, or a moment after `earlier`: a clock that was set back would let the earlier state win. */
export function timeAfter(earlier: string, now = earlier): string {
  const last = Date.parse(earlier);
  return Date.parse(now) > last ? now : new Date(last + 1).toISOString();
}

export function compareUnits(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
