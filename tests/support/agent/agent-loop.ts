import type { Agent } from "@/agent/loop/agent";
import type { AgentEvent } from "@/agent/loop/events";
import { isModelMessage } from "@/agent/loop/messages";
import { createMobileAgent, type MobileAgentOptions } from "@/agent/loop/mobile-agent";
import type { AgentTool } from "@/agent/loop/tool";
import { createFauxCore, type FauxResponseStep } from "@/agent/standalone/scripted/core";
import { fauxAssistantMessage } from "@/agent/standalone/scripted/replies";
import type { AssistantMessage, Message, ToolCall } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";

/** An agent whose model plays back these replies; a text is a reply of that text. */
export function scriptedAgent(
  replies: readonly (string | FauxResponseStep)[],
  options: Partial<MobileAgentOptions> = {},
) {
  const model = createFauxCore();
  model.setResponses(
    replies.map((reply) => (typeof reply === "string" ? fauxAssistantMessage(reply) : reply)),
  );
  const agent = createMobileAgent({
    model: model.getModel(),
    streamFn: model.streamSimple,
    tools: [],
    toolExecution: "sequential",
    ...options,
  });
  const events: AgentEvent[] = [];
  agent.subscribe((event) => void events.push(event));
  return { agent, events, model };
}

/** A tool with the optional number `n`. By default it answers with its call's id. */
export function testTool(name: string, changes: Partial<AgentTool> = {}): AgentTool {
  return {
    name,
    label: name,
    description: name,
    parameters: { type: "object", properties: { n: { type: "number" } } },
    execute: async (id) => toolText(id),
    ...changes,
  };
}

export function toolText(text: string) {
  return { content: [{ type: "text", text }] as const, details: {} };
}

/** A call without an id has its tool's name as one. */
export function callsReply(
  calls: readonly (string | (Partial<ToolCall> & Pick<ToolCall, "name">))[],
  stopReason: AssistantMessage["stopReason"] = "toolUse",
): AssistantMessage {
  const blocks = calls
    .map((call) => (typeof call === "string" ? { name: call } : call))
    .map((call): ToolCall => ({ type: "toolCall", id: call.name, arguments: {}, ...call }));
  return fauxAssistantMessage(blocks, { stopReason });
}

export function failureReply(errorMessage: string): AssistantMessage {
  return fauxAssistantMessage("", { stopReason: "error", errorMessage });
}

/** One line a message, without the system messages. */
export function transcriptOf({ state }: Agent): string[] {
  return state.messages
    .filter(isModelMessage)
    .filter(({ role }) => role !== "system")
    .map(lineOf);
}

function lineOf(message: Message): string {
  const role = message.role === "toolResult" && message.isError ? "toolError" : message.role;
  return `${role}: ${contentText(message.content)}`.trim();
}
