/*
 * Flattens the events of one child into the rows of its process view. Tools are assembled first
 * from all activities; a single pass in event order then joins text, places the tools and adds the
 * retries.
 */
import type { EventOf } from "@/ui/messages/process/events";
import type { ProcessItem } from "@/ui/messages/process/items";
import { type RetryItem, stoppedIfRunning } from "@/ui/messages/process/timeline";
import { processTools } from "@/ui/messages/process/tools";

/** One child's thinking, text, tool calls and retries, in order. */
export function subagentProcessingItems(
  events: readonly EventOf<"subagent">[],
  streaming: boolean,
): readonly (ProcessItem | RetryItem)[] {
  const tools = processTools(events.map(({ activity }) => activity));
  // Holds the tools that have no row yet. The first event of a call takes its tool out, so later
  // events of that call add nothing.
  const unlisted = new Map(tools.map((tool) => [tool.id, tool]));
  const items: (ProcessItem | RetryItem)[] = [];
  events.forEach(({ childId, activity, sequence, occurredAt: createdAt }, at) => {
    if ("delta" in activity) {
      const type = activity.type === "thinking-delta" ? "thinking" : "response";
      // Only neighbours are joined: thinking, a tool call and more thinking give three rows.
      const last = items.at(-1);
      if (last?.type === type) {
        // Replaces the row with a copy that keeps the id and time of its first delta.
        items[items.length - 1] = { ...last, content: last.content + activity.delta };
      } else {
        // Not by sequence: that changes as text joins the event, and an opened row would close.
        items.push({ type, id: `${childId}:${at}`, createdAt, content: activity.delta });
      }
    } else if ("toolCallId" in activity) {
      const tool = unlisted.get(activity.toolCallId);
      if (!tool) return;
      unlisted.delete(tool.id);
      const item = { type: "tool", id: `tool:${tool.id}`, createdAt, tool } as const;
      // Once streaming is over, a tool still marked as running is shown as stopped.
      items.push(streaming ? item : stoppedIfRunning(item));
    } else if (activity.type === "retry-scheduled") {
      const id = `retry:${sequence}:${at}`;
      items.push({ type: "retry", id, createdAt, content: activity.summary });
    }
  });
  return items;
}
