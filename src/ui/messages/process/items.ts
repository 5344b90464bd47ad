import { SPAWN_SUBAGENT_TOOL_NAME } from "@/domain/agent/tools/names";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { ChatContextCompaction } from "@/domain/conversation/compaction/context-compaction";
import { visibleContextCompaction } from "@/domain/conversation/compaction/notices";
import type { ProcessingStep } from "@/domain/conversation/replies/process-record";
import { finalResponseSteps, withWholeContent } from "@/domain/conversation/replies/steps";
import { isSubagentEvent, isToolEvent, type ProcessEvent } from "./events";
import { type ProcessTool, processTools, runningTool } from "./tools";

export interface TimedItem<Type extends string> {
  readonly type: Type;
  readonly id: string;
  readonly createdAt: string;
}

export type ThinkingItem = TimedItem<"thinking"> & { readonly content: string };
export type ToolItem = TimedItem<"tool"> & { readonly tool: ProcessTool };

/** One thing that happened on the way to a reply. */
export type ProcessItem =
  | ThinkingItem
  | ToolItem
  | (TimedItem<"response"> & { readonly content: string })
  | (TimedItem<"compaction"> & { readonly compaction: ChatContextCompaction });

type ToolsById = ReadonlyMap<string, ProcessTool>;

/** From the reply's steps; a reply without steps has only its events to go by. */
export function processingItems(
  message: ChatMessage,
  events: readonly ProcessEvent[] = [],
): readonly ProcessItem[] {
  const tools = new Map(processTools(events).map((tool) => [tool.id, tool]));
  const { processingSteps: steps = [] } = message;
  return steps.length > 0
    ? processingItemsFromSteps(message, steps, tools)
    : processingItemsFromEvents(message.id, events, tools);
}

function processingItemsFromSteps(
  { status, contextCompactions }: ChatMessage,
  steps: readonly ProcessingStep[],
  tools: ToolsById,
): ProcessItem[] {
  const body: readonly ProcessingStep[] = status === "streaming" ? [] : finalResponseSteps(steps);
  return steps.flatMap((step): ProcessItem | [] => {
    const { id, createdAt } = step;
    if (step.type === "tool") {
      const tool = tools.get(step.toolCallId) ?? runningTool(step.toolCallId, "tool");
      return { type: "tool", id, createdAt, tool };
    }
    if (step.type !== "compaction") return body.includes(step) ? [] : step;
    const compaction = contextCompactions?.find((record) => record.id === step.compactionId);
    if (!compaction || !visibleContextCompaction(compaction)) return [];
    return { type: "compaction", id, createdAt, compaction };
  });
}

function processingItemsFromEvents(
  messageId: string,
  events: readonly ProcessEvent[],
  tools: ToolsById,
): ProcessItem[] {
  const items: ProcessItem[] = [];
  const unlisted = new Map(tools);
  events.forEach((event, at) => {
    const createdAt = event.occurredAt;
    if (isToolEvent(event)) {
      const tool = unlisted.get(event.toolCallId);
      if (tool) items.push({ type: "tool", id: tool.id, createdAt, tool });
      unlisted.delete(event.toolCallId);
    }
    if (event.type !== "thinking-delta") return;
    const last = items.at(-1);
    if (last?.type === "thinking" && events[at - 1]?.type === "thinking-delta") {
      items[items.length - 1] = { ...last, content: last.content + event.delta };
    } else {
      const id = `${messageId}:thinking:${event.sequence}:${at}`;
      items.push({ type: "thinking", id, createdAt, content: event.delta });
    }
  });
  return items.filter((item) => item.type !== "thinking" || item.content.trim() !== "");
}

/** Whether more happened than the text that the reply's body shows. */
function hasProcessing(
  { status, processingSteps: steps = [] }: ChatMessage,
  events: readonly ProcessEvent[] = [],
): boolean {
  if (steps.length > 0)
    return steps.length > 1 || status === "streaming" || !steps.every(isResponse);
  return events.some(
    (event) => isToolEvent(event) || (event.type === "thinking-delta" && event.delta.trim() !== ""),
  );
}

export function hasProcessingDisclosure(
  message: ChatMessage,
  events: readonly ProcessEvent[] = [],
): boolean {
  const isDelegation = (event: ProcessEvent) =>
    isSubagentEvent(event) || (isToolEvent(event) && event.toolName === SPAWN_SUBAGENT_TOOL_NAME);
  return hasProcessing(message, events) || events.some(isDelegation);
}

/** The body of a reply. While it streams, its text is shown among the process items instead. */
export function visibleResponse(message: ChatMessage): string {
  const isShownInProcess =
    message.status === "streaming" && message.processingSteps?.some(isResponse);
  return isShownInProcess ? "" : withWholeContent(message).content;
}

function isResponse(step: ProcessingStep): boolean {
  return step.type === "response";
}
