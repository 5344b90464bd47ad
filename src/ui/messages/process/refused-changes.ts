import { isChangingTool } from "@/domain/agent/tools/names";
import type { ProcessEvent } from "./events";
import { madeNoChange } from "./tool-labels";
import type { ProcessTool } from "./tools";

type EndedCall = Pick<ProcessTool, "toolName" | "status" | "inputSummary" | "resultSummary">;

/**
 * How much of what an agent wanted to change was refused in the end. What it has changed after all
 * doesn't count, nor does a change that it has made and sends once more.
 */
export function refusedChanges(calls: readonly EndedCall[]): "none" | "some" | "all" {
  const made = new Set<string>();
  const refusedObjects = new Set<string>();
  for (const call of calls) {
    const { toolName, status, inputSummary } = call;
    if (!isChangingTool(toolName) || status === "running" || status === "cancelled") continue;
    const object = objectId(inputSummary);
    if (!madeNoChange(call)) {
      made.add(inputSummary);
      refusedObjects.delete(object);
      refusedObjects.delete("");
    } else if (status === "failed") {
      refusedObjects.add(""); // it may have named no object that exists
    } else if (!made.has(inputSummary)) refusedObjects.add(object);
  }
  if (refusedObjects.size === 0) return "none";
  return made.size > 0 ? "some" : "all";
}

/** The calls of an agent and its subagents, in the order in which they ended. */
export function endedCalls(events: readonly ProcessEvent[]): readonly EndedCall[] {
  const inputs = new Map<string, string>();
  return events.flatMap((event): EndedCall | [] => {
    const isChild = event.type === "subagent";
    const step = isChild ? event.activity : event;
    if (step.type !== "tool-start" && step.type !== "tool-end") return [];
    const id = `${isChild ? event.childId : ""}:${step.toolCallId}`;
    if (step.type === "tool-end") return { ...step, inputSummary: inputs.get(id) ?? "" };
    inputs.set(id, step.inputSummary);
    return [];
  });
}

/** From the call's arguments, whose JSON text may have been cut short. */
function objectId(inputSummary: string): string {
  return /"id"\s*:\s*"([^"]*)"/.exec(inputSummary)?.[1] ?? "";
}
