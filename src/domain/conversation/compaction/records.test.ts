/*
 * Follows compaction events as they are applied to a reply, from the running record to its end,
 * and the separate note of omitted turns. Results pass through the message schema, so a record
 * with fields that its outcome can't have would throw here.
 */
import { expect, test } from "vitest";
import { type ChatMessage, chatMessageSchema } from "@/domain/conversation/chat-message";
import { parse } from "@/domain/core/schema";
import { chatTurn } from "../../../../tests/support/agent/chat-turns";
import {
  applyContextCompactionEvent,
  type ContextCompactionEvent,
  withHistoryOmission,
} from "./records";

const START = "2026-01-02T00:00:00.000Z";
const END = "2026-01-02T00:01:00.000Z";
const checkpoint = { summary: "摘要", tokensBefore: 900, createdAt: END };
/**
 * A turn is a prompt followed by its reply; only the reply is needed.
 */
const [, REPLY] = chatTurn(1);

/** Every result must be a message that can be saved. */
function apply(message: ChatMessage, id: string, step: Omit<ContextCompactionEvent, "reason">) {
  const event = { type: "context-compaction", reason: "threshold", level: "summary" } as const;
  const time = step.phase === "started" ? START : END;
  const applied = applyContextCompactionEvent(message, { ...event, ...step }, id, time);
  return parse(chatMessageSchema, applied);
}

test("the end of a compaction finishes its running record, and sets the context's size", () => {
  // The id "second" given with the end goes unused: the record and its processing step keep
  // "first", and createdAt stays at the start.
  const started = apply(REPLY, "first", { phase: "started" });
  const done = apply(started, "second", { phase: "completed", checkpoint, tokensAfter: 300 });
  expect(done).toMatchObject({
    contextTokens: 300,
    processingSteps: [{ id: "compaction:first", compactionId: "first" }],
    contextCompactions: [
      { id: "first", status: "completed", createdAt: START, completedAt: END, checkpoint },
    ],
  });
  // Starts from the running reply again, not from the completed one, so contextTokens shows that a
  // failure sets no size.
  const failed = apply(started, "second", { phase: "failed", errorMessage: "断了" });
  expect(failed.contextCompactions).toMatchObject([{ status: "failed", errorMessage: "断了" }]);
  expect(failed.contextTokens).toBeUndefined();
});

test("a message keeps eight records, among them always its newest checkpoint", () => {
  // Ten records are applied: a checkpoint, "0", and nine failures. Keeping simply the last eight
  // would give 23456789; instead "2" makes way for the checkpoint.
  const message = [..."123456789"].reduce(
    (reply, id) => apply(reply, id, { phase: "failed", errorMessage: "断了" }),
    apply(REPLY, "0", { phase: "completed", checkpoint }),
  );
  expect(message.contextCompactions?.map(({ id }) => id).join("")).toBe("03456789");
});

test("omitted turns are recorded on the reply", () => {
  const omission = { omittedTurns: 2, tokensBefore: 9, tokensAfter: 3 };
  // With nothing omitted, the very same reply comes back.
  expect(withHistoryOmission(REPLY, undefined, START)).toBe(REPLY);
  const recorded = parse(chatMessageSchema, withHistoryOmission(REPLY, omission, START));
  expect(recorded.contextCompactions).toMatchObject([
    { id: "run_1:history-omission", level: "prune", status: "completed", ...omission },
  ]);
});
