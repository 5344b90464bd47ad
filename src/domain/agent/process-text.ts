import { MAX_AGENT_TEXT_EVENT_LENGTH } from "@/domain/conversation/replies/event-fields";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import { isHighSurrogate } from "@/domain/core/text/code-points";
import type { WritingAgentEvent } from "./run-events";

interface ThinkingDelta {
  readonly type: "thinking-delta";
  readonly occurredAt: string;
  readonly delta: string;
}

interface SubagentEvent {
  readonly type: "subagent";
  readonly childId: string;
  readonly activity: SubagentActivity;
}

/** An event of a run, be it live or kept in a chat message. */
type ProcessEvent =
  | ThinkingDelta
  | SubagentEvent
  | { readonly type: Exclude<WritingAgentEvent["type"], "thinking-delta" | "subagent"> };

/** Cuts streamed text that is too long for one event of a chat message. */
export function splitAgentProcessText<Event extends ProcessEvent>(event: Event): readonly Event[] {
  if (event.type === "thinking-delta") {
    return textPieces(event.delta).map((delta) => ({ ...event, delta }));
  }
  if (event.type === "subagent" && isTextDelta(event.activity)) {
    const { activity } = event;
    return textPieces(activity.delta).map((delta) => ({
      ...event,
      activity: { ...activity, delta },
    }));
  }
  return [event];
}

/** Joins two pieces of thinking into one that began with the first, if one event can hold both. */
export function mergeThinkingProcessText<Event extends ProcessEvent>(
  earlier: Event | undefined,
  later: Event,
): Event | undefined {
  if (earlier?.type !== "thinking-delta" || later.type !== "thinking-delta") return undefined;
  const delta = joinedText(earlier.delta, later.delta);
  return delta === undefined ? undefined : { ...later, occurredAt: earlier.occurredAt, delta };
}

/** Joins two pieces of one child run's text or thinking, if one event can hold both. */
export function mergeSubagentDelta<Event extends SubagentEvent>(
  earlier: Event,
  later: Event,
): Event | undefined {
  const [before, after] = [earlier.activity, later.activity];
  if (earlier.childId !== later.childId || before.type !== after.type) return undefined;
  if (!isTextDelta(before) || !isTextDelta(after)) return undefined;
  const delta = joinedText(before.delta, after.delta);
  return delta === undefined ? undefined : { ...later, activity: { ...after, delta } };
}

type TextDelta = Extract<SubagentActivity, { readonly delta: string }>;

function isTextDelta(activity: SubagentActivity): activity is TextDelta {
  return activity.type === "thinking-delta" || activity.type === "text-delta";
}

function joinedText(earlier: string, later: string): string | undefined {
  const fits = earlier.length + later.length <= MAX_AGENT_TEXT_EVENT_LENGTH;
  return fits ? earlier + later : undefined;
}

/** Pieces that fit one event each, none ending in half a character. An empty text is one piece. */
export function textPieces(text: string): readonly string[] {
  const pieces: string[] = [];
  let start = 0;
  do {
    let end = Math.min(start + MAX_AGENT_TEXT_EVENT_LENGTH, text.length);
    if (end < text.length && isHighSurrogate(text.charCodeAt(end - 1))) end -= 1;
    pieces.push(text.slice(start, end));
    start = end;
  } while (start < text.length);
  return pieces;
}
