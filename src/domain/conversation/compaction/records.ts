// What a reply remembers of how its run's context was shortened.
import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  type ChatContextCompaction,
  MAX_CONTEXT_COMPACTIONS_PER_MESSAGE,
} from "./context-compaction";

/** One step of a compaction, as a run reports it. */
export interface ContextCompactionEvent
  extends Omit<ChatContextCompaction, "id" | "status" | "createdAt" | "completedAt"> {
  /**
   * "started" is stored as the status "running"; the other two phases become the status under
   * their own names.
   */
  readonly phase: "started" | "completed" | "failed";
}

/** Whole turns that were left out of a run's history. */
export interface HistoryOmission {
  readonly omittedTurns: number;
  readonly tokensBefore: number;
  readonly tokensAfter: number;
}

/** An end finishes the running record of its reason; any other event adds a record. */
export function applyContextCompactionEvent(
  message: ChatMessage,
  event: ContextCompactionEvent,
  newRecordId: string,
  time: string,
): ChatMessage {
  // A missing tokensAfter counts as 0, which fails the test for a positive size below, so the
  // message keeps its earlier contextTokens.
  const { phase, reason, tokensAfter = 0 } = event;
  const records = message.contextCompactions ?? [];
  // A start does not look for a running record, so a second start adds a second one. An end takes
  // the latest running record of its reason. If there is none, it gets a new record whose
  // createdAt and completedAt are both this time.
  const running =
    phase === "started"
      ? undefined
      : records.findLast((record) => record.status === "running" && record.reason === reason);
  // Of the running record, only id and createdAt carry over; the other fields come from the ending
  // event.
  const record: ChatContextCompaction = {
    id: running?.id ?? newRecordId,
    status: phase === "started" ? "running" : phase,
    reason,
    createdAt: running?.createdAt ?? time,
    ...(phase !== "started" && { completedAt: time }),
    ...reportedFields(event),
  };
  // A failed compaction leaves contextTokens alone, since the context was not replaced by a
  // shorter one.
  const measured =
    phase === "completed" && tokensAfter > 0 ? { ...message, contextTokens: tokensAfter } : message;
  // Adding a record also adds a processing step. Finishing one must not: the id stays the same, so
  // the step from the start still points to the record.
  if (!running) return withContextCompaction(measured, record);
  const replaced = records.map((other) => (other === running ? record : other));
  return { ...measured, contextCompactions: boundedContextCompactions(replaced) };
}

/**
 * An omission is recorded as a prune that is already complete. A message of run "run-1" gets the
 * record id "run-1:history-omission"; without a run, the message's own id takes that place.
 */
export function withHistoryOmission(
  message: ChatMessage,
  omission: HistoryOmission | undefined,
  createdAt: string,
): ChatMessage {
  if (!omission) return message;
  const id = `${message.runId ?? message.id}:history-omission`;
  return withContextCompaction(message, historyOmissionCompaction({ id, createdAt, ...omission }));
}

function historyOmissionCompaction(
  omission: HistoryOmission & Pick<ChatContextCompaction, "id" | "createdAt">,
): ChatContextCompaction {
  const completedAt = omission.createdAt;
  return { ...omission, status: "completed", reason: "threshold", level: "prune", completedAt };
}

function withContextCompaction(message: ChatMessage, record: ChatContextCompaction): ChatMessage {
  const { contextCompactions = [], processingSteps = [] } = message;
  const { id, createdAt } = record;
  return {
    ...message,
    contextCompactions: boundedContextCompactions([...contextCompactions, record]),
    processingSteps: [
      ...processingSteps,
      { id: `compaction:${id}`, type: "compaction", compactionId: id, createdAt },
    ],
  };
}

/** Drops the oldest records, but never the newest checkpoint. */
function boundedContextCompactions(
  records: readonly ChatContextCompaction[],
): readonly ChatContextCompaction[] {
  // With a limit of 3 and the records A, B, C, D, where only A is a completed checkpoint, newest
  // is B, C, D and the result A, C, D. The length stays at the limit and the order by age is kept.
  const newest = records.slice(-MAX_CONTEXT_COMPACTIONS_PER_MESSAGE);
  // A running or failed record does not count here, even if it has a checkpoint.
  const needed = records.findLast(({ status, checkpoint }) => status === "completed" && checkpoint);
  return !needed || newest.includes(needed) ? newest : [needed, ...newest.slice(1)];
}

/** A run's event has further fields, which a stored record must not get. */
function reportedFields(event: ContextCompactionEvent): Partial<ChatContextCompaction> {
  // Token counts are kept even when they are 0, but omittedTurns of 0 and an empty errorMessage
  // are left out, as if they had not been reported.
  const { level, tokensBefore, tokensAfter, checkpoint, omittedTurns, errorMessage } = event;
  return {
    ...(level && { level }),
    ...(tokensBefore !== undefined && { tokensBefore }),
    ...(tokensAfter !== undefined && { tokensAfter }),
    ...(checkpoint && { checkpoint }),
    ...(omittedTurns && { omittedTurns }),
    ...(errorMessage && { errorMessage }),
    ...(event.summaryModelFallback && { summaryModelFallback: true }),
  };
}
