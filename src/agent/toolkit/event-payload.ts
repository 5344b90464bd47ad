import type { WritingAgentEvent } from "@/domain/agent/run-events";
import { WRITING_AGENT_EVENT_TOOL_NAMES } from "@/domain/agent/tools/names";

/** An event before the mapper has given it its run, number and time. */
export type EventPayload = WithoutEnvelope<WritingAgentEvent>;

export type PayloadOf<Type> = Omit<Extract<EventPayload, { readonly type: Type }>, "type">;

type WithoutEnvelope<Event> = Event extends unknown
  ? Omit<Event, "runId" | "projectId" | "workspaceType" | "sequence" | "occurredAt">
  : never;

/** Calls of other tools, such as those that a model makes up, are not reported. */
export function isEventToolName(name: string): name is PayloadOf<"tool-start">["toolName"] {
  return WRITING_AGENT_EVENT_TOOL_NAMES.some((known) => known === name);
}
