import { grouped } from "@/domain/core/lists/grouped";
import { type EventOf, isSubagentEvent, type ProcessEvent } from "./events";
import type { ProcessTool } from "./tools";

/** What the children of one `spawn_subagent` call did. */
export interface SubagentRun {
  readonly parentToolCallId: string;
  readonly events: readonly EventOf<"subagent">[];
  readonly createdAt: string;
  /** Only a call with several tasks has one. */
  readonly plan?: EventOf<"subagent-plan">;
  readonly draws?: readonly EventOf<"subagent-draw">[];
  /** The call itself, when the reply has a record of it. */
  readonly tool?: ProcessTool;
}

/** By the id of the call, in the order in which the calls first appear. */
export function groupSubagentEvents(
  events: readonly ProcessEvent[],
): ReadonlyMap<string, SubagentRun> {
  const byCall = grouped(events.filter(isSubagentEvent), (event) => event.parentToolCallId);
  const runs = new Map<string, SubagentRun>();
  for (const [parentToolCallId, ofCall] of byCall) {
    const plan = ofCall.findLast((event) => event.type === "subagent-plan");
    const draws = ofCall.filter((event) => event.type === "subagent-draw");
    runs.set(parentToolCallId, {
      parentToolCallId,
      events: ofCall.filter((event) => event.type === "subagent"),
      createdAt: ofCall[0]?.occurredAt ?? "",
      ...(plan && { plan }),
      ...(draws.length > 0 && { draws }),
    });
  }
  return runs;
}

/** The ids by which a proposal may name the run: a child's call is named with or without the child. */
export function subagentToolIds({ parentToolCallId, events }: SubagentRun): readonly string[] {
  const childCalls = events.flatMap(({ childId, activity }) =>
    "toolCallId" in activity ? [activity.toolCallId, `${childId}:${activity.toolCallId}`] : [],
  );
  return [parentToolCallId, ...childCalls];
}
