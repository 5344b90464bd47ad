/*
 * Folds the events of a library run into the chat reply that shows it. The switch picks one update
 * per event type and returns a new reply or the given one, so the caller must feed events in order
 * and pass each result on to the next call. Text and process events also go through `withStep`,
 * which keeps the processing steps in line with the rest of the reply. `libraryEventDeltas` works
 * before that, on the events themselves.
 */
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { applyContextCompactionEvent } from "@/domain/conversation/compaction/records";
import { endedReply, REPLY_STATUS_OF, withProposalId } from "@/domain/conversation/replies/events";
import { appendAgentProcessEvent } from "@/domain/conversation/replies/process-events";
import {
  discardTrailingResponseText,
  nextProcessingSteps,
  type StepEvent,
} from "@/domain/conversation/replies/steps";
import type { LibraryRunEvent } from "./events";

/** Applies one event of a library run to its reply. `at` counts and dates the applied events. */
export function projectLibraryEvent(
  reply: ChatMessage,
  event: LibraryRunEvent,
  at: { readonly sequence: number; readonly occurredAt: string },
): ChatMessage {
  switch (event.type) {
    case "text-delta": {
      const { type, delta } = event;
      // The delta lands twice: at the end of `content` and in the steps, where it carries the
      // sequence and time from `at`.
      return withStep({ ...reply, content: reply.content + delta }, { type, delta, ...at });
    }
    case "process": {
      const agentEvents = appendAgentProcessEvent(reply.agentEvents, event.event);
      return withStep({ ...reply, agentEvents }, event.event);
    }
    case "context-usage":
      return { ...reply, contextTokens: event.contextTokens };
    case "retry-rollback":
      return discardTrailingResponseText(reply, event.discardedTextLength);
    case "context-compaction": {
      // The sequence keeps two compactions of one run apart. The record's time comes from the
      // event, not from `at`.
      const recordId = `${event.runId}:compaction:${at.sequence}`;
      return applyContextCompactionEvent(reply, event, recordId, event.occurredAt);
    }
    case "proposal":
      return withProposalId(reply, event.proposal.id);
    case "end":
      return endedReply(reply, REPLY_STATUS_OF[event.status], event.error);
    default:
      return reply;
  }
}

function withStep(reply: ChatMessage, event: StepEvent): ChatMessage {
  const processingSteps = nextProcessingSteps(reply.processingSteps, event);
  // Without new steps the reply comes back as it is, so no `processingSteps: undefined` key is
  // added.
  return processingSteps ? { ...reply, processingSteps } : reply;
}

/** How the streamed text and thinking of a library run are joined into batches. */
export const libraryEventDeltas = {
  deltaOf(event: LibraryRunEvent) {
    // A process event wraps the event that may hold the delta, so the search goes one level down.
    const carrier = event.type === "process" ? event.event : event;
    return "delta" in carrier ? carrier : undefined;
  },
  joined(_first: LibraryRunEvent, last: LibraryRunEvent, delta: string): LibraryRunEvent {
    // The batch keeps the other fields of its last event, and the joined text replaces that
    // event's own delta.
    if (last.type === "text-delta") return { ...last, delta };
    if (last.type !== "process" || last.event.type !== "thinking-delta") return last;
    return { ...last, event: { ...last.event, delta } };
  },
};
