import { newestTexts } from "@/domain/core/text/cut-text";
import type { ChatMessage } from "./chat-message";
import type { AgentProcessEvent } from "./replies/process-record";

type EventOf<Type> = Extract<AgentProcessEvent, { readonly type: Type }>;

/**
 * What the subagents of these runs have handed over, and what the author has answered in them. The
 * history holds only final replies, so without it all of this would be paid for or asked again.
 */
export function resultsOfRuns(
  replies: readonly ChatMessage[],
  maxLength: number,
): readonly string[] {
  return newestTexts(
    replies.flatMap(({ agentEvents }) => resultsIn(agentEvents)),
    maxLength,
  );
}

function resultsIn(events: readonly AgentProcessEvent[] = []): readonly string[] {
  return events.flatMap((event) => {
    if (event.type === "tool-end") return answerText(event, events);
    if (event.type === "subagent") return handoffText(event, events);
    if (event.type === "subagent-draw" && event.phase === "rejected" && event.note) {
      return `【${event.name}】用户没有采用任何一份候选。用户附言：${event.note}`;
    }
    return [];
  });
}

function answerText(
  { toolCallId, toolName, status, resultSummary }: EventOf<"tool-end">,
  events: readonly AgentProcessEvent[],
): string | readonly [] {
  if (toolName !== "ask_user_question" || status !== "succeeded") return [];
  const question = events.find(
    (event) => event.type === "tool-start" && event.toolCallId === toolCallId,
  );
  return question?.type === "tool-start"
    ? `【提问】${question.inputSummary}\n${resultSummary}`
    : resultSummary;
}

/** Of a draw, the chosen candidate was handed over; without a choice, each of them still waits. */
function handoffText(
  event: EventOf<"subagent">,
  events: readonly AgentProcessEvent[],
): string | readonly [] {
  const { name, batchTask, draw, activity } = event;
  if (activity.type !== "completed" || activity.status !== "completed") return [];
  const heading = `【${batchTask ? `${batchTask.key}｜` : ""}${name}】`;
  if (!draw) return `${heading}\n${activity.summary}`;
  if (draw.role === "evaluator") return [];
  const choice = events.find((other) => isChoice(other, event));
  if (!choice) return `${heading}候选 ${draw.index + 1}，用户还没有选择\n${activity.summary}`;
  if (choice.selectedChildId !== event.childId) return [];
  const note = choice.note ? `，用户附言：${choice.note}` : "";
  return `${heading}已选定的候选${note}\n${activity.summary}`;
}

function isChoice(
  event: AgentProcessEvent,
  { parentToolCallId, batchTask }: EventOf<"subagent">,
): event is EventOf<"subagent-draw"> {
  return (
    event.type === "subagent-draw" &&
    (event.phase === "selected" || event.phase === "rejected") &&
    event.parentToolCallId === parentToolCallId &&
    event.batchTask?.key === batchTask?.key
  );
}
