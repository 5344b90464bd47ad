import { grouped } from "@/domain/core/grouped";
import { type EventOf, isSubagentEvent, type ProcessEvent } from "./events";
import type { ProcessTool } from "./tools";

/** What the children of one `spawn_subagent` call did. */
export interface SubagentRun {
  readonly parentToolCallId: string;
  readonly events: readonly EventOf<"subagent">[];
  readonly createdAt: string;
  /** The call itself, when the reply has a record of it. */
  readonly tool?: ProcessTool;
}

export function groupSubagentEvents(events: readonly ProcessEvent[]): readonly SubagentRun[] {
  const byCall = grouped(events.filter(isSubagentEvent), (event) => event.parentToolCallId);
  return [...byCall].map(([parentToolCallId, ofCall]) => ({
    parentToolCallId,
    events: ofCall.filter((event) => event.type === "subagent"),
    createdAt: ofCall[0]?.occurredAt ?? "",
  }));
}

/** The ids by which a proposal may name the run: a child's call is named with or without the child. */
export function subagentToolIds({ parentToolCallId, events }: SubagentRun): readonly string[] {
  const childCalls = events.flatMap(({ childId, activity }) =>
    "toolCallId" in activity ? [activity.toolCallId, `${childId}:${activity.toolCallId}`] : [],
  );
  return [parentToolCallId, ...childCalls];
}
