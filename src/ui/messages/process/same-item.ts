/*
 * Compares timeline items by what they would show, so that items rebuilt from unchanged records
 * count as equal. Work groups are compared member by member, with `isSameList` calling back into
 * `isSameItem`, until records or texts are reached.
 */
import type { ThinkingItem, ToolItem } from "./items";
import type { TimelineItem } from "./timeline";
import type { ToolGroupItem } from "./work-groups";

type Item = TimelineItem | ThinkingItem | ToolItem | ToolGroupItem;

/**
 * Whether two items show the same. Every batch of a streaming reply builds the timeline anew, but
 * from the same steps, tool records and approvals, so those are compared by identity.
 */
export function isSameItem(one: Item, other: Item): boolean {
  if (one === other) return true;
  if (one.id !== other.id) return false;
  switch (one.type) {
    case "work-group":
      return (
        other.type === one.type &&
        one.running === other.running &&
        isSameList<Item>(one.items, other.items, isSameItem)
      );
    case "tool-group":
      return other.type === one.type && isSameList(one.tools, other.tools, Object.is);
    case "tool":
      return other.type === one.type && one.tool === other.tool;
    case "approval":
      return other.type === one.type && one.approval === other.approval;
    case "compaction":
      return other.type === one.type && one.compaction === other.compaction;
    case "subagent":
      // `run` is a new object with new arrays after each rebuild, so its parts are compared
      // instead. Missing `draws` count as an empty list.
      return (
        other.type === one.type &&
        one.run.tool === other.run.tool &&
        one.run.plan === other.run.plan &&
        isSameList(one.run.draws ?? [], other.run.draws ?? [], Object.is) &&
        isSameList(one.run.events, other.run.events, Object.is)
      );
    default:
      // The remaining types carry their text in `content`, which is compared by value.
      return other.type === one.type && one.content === other.content;
  }
}

export function isSameList<T>(
  ones: readonly T[],
  others: readonly T[],
  isSame: (a: T, b: T) => boolean,
) {
  // Order counts: `[a, b]` and `[b, a]` differ. The length test also keeps a list from matching a
  // longer one that starts the same way.
  if (ones.length !== others.length) return false;
  return ones.every((one, at) => {
    const other = others[at];
    return other !== undefined && isSame(one, other);
  });
}
