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
  let refused: Change[] = [];
  for (const call of calls) {
    const { toolName, status, inputSummary } = call;
    if (!isChangingTool(toolName) || status === "running" || status === "cancelled") continue;
    if (madeNoChange(call)) {
      const isRepeated = made.has(inputSummary) && hasArguments(inputSummary);
      if (!isRepeated) refused.push(changeOf(call));
    } else {
      made.add(inputSummary);
      if (refused.length === 0) continue;
      const change = changeOf(call);
      refused = refused.filter((earlier) => !isSameChange(earlier, change));
    }
  }
  if (refused.length === 0) return "none";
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

/** Calls in a library are stored without theirs. */
function hasArguments(inputSummary: string): boolean {
  return inputSummary.includes("{");
}

interface Change {
  /** Empty when it is unknown. */
  readonly objectId: string;
  readonly isReplacement: boolean;
  /** What stands between the punctuation marks of the old and new texts. */
  readonly clauses: ReadonlySet<string>;
}

const TEXTS = /"(?:original_text|new_text|content)"\s*:\s*"((?:[^"\\]|\\.)*)/g;
const PUNCTUATION = /(?:\\.|[^\w\u3400-\u9fff])+/;

/** From the JSON text of the call's arguments, which may have been cut short. */
function changeOf({ status, inputSummary }: EndedCall): Change {
  const texts = [...inputSummary.matchAll(TEXTS)].map(([, text = ""]) => text);
  const clauses = new Set(texts.flatMap((text) => text.split(PUNCTUATION)));
  clauses.delete("");
  // A failed call may have named no object that exists.
  const objectId = status === "failed" ? "" : /"id"\s*:\s*"([^"]*)"/.exec(inputSummary)?.[1];
  const isReplacement = inputSummary.includes('"original_text"');
  return { objectId: objectId ?? "", isReplacement, clauses };
}

/** Two replacements in one text can be two changes, so they must have words in common. */
function isSameChange(refused: Change, made: Change): boolean {
  for (const clause of refused.clauses) if (made.clauses.has(clause)) return true;
  if (refused.isReplacement && made.isReplacement) return false;
  return refused.objectId === "" || refused.objectId === made.objectId;
}
