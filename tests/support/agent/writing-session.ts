import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import type { SessionOptions } from "@/agent/writing/session/services";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import { modelConfig } from "../models/configs";

/** For a session that only talks to the model. */
export const UNUSED_SESSION_PORTS: Omit<SessionOptions, "platform"> = {
  usage: { record: async () => {} },
  attachments: { readImage: () => Promise.reject(new Error("No image is stored.")) },
  webSearch: { openRunWebSearch: async () => ({}) },
  questions: { ask: async () => null },
  createSpawnSubagentTool: () => undefined,
};

/** A run outside any work, against the model server at this address. */
export function runContext(
  baseUrl: string,
  changes: Partial<WritingAgentRunContext> = {},
): WritingAgentRunContext {
  return {
    schemaVersion: 1,
    runId: "run",
    sessionId: "session",
    projectId: null,
    workspaceType: null,
    activeTarget: null,
    runtimeContext: null,
    model: modelConfig("test-model", { baseUrl }),
    runSettings: { approvalMode: "request-approval", thinkingLevel: "off", temperature: 1 },
    history: [],
    attachments: [],
    prompt: "写一段",
    systemPrompt: "规则",
    userMessage: "写一段",
    toolNames: [],
    toolExecutor: null,
    diagnostics: [],
    ...changes,
  };
}

/** The reply's text as the author is left with it, after the retries have taken theirs back. */
export function shownText(events: readonly WritingAgentEvent[]): string {
  return events.reduce((text, event) => {
    if (event.type === "text-delta") return text + event.delta;
    if (event.type !== "retry-scheduled") return text;
    return text.slice(0, text.length - (event.discardedTextLength ?? 0));
  }, "");
}
