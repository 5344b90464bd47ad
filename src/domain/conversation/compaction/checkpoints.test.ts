/*
 * Checks how a conversation is restored for the model: which checkpoint is used, which turns
 * remain after it, and when restoring is refused. The turns come from helpers that number their
 * runs and texts, so a result can be read as a string such as 问3答3. A checkpoint built here
 * carries the fingerprint of the untouched first turns, and a test voids it by removing a message.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { chatTurn, chatTurns } from "../../../../tests/support/agent/chat-turns";
import { coveredMessagesFingerprint, restoreConversationContext } from "./checkpoints";

/** Turn `n`, whose run summarised the first `covered` turns. */
function summarizingTurn(n: number, covered: number, changes: Partial<ChatMessage> = {}) {
  const createdAt = "2026-01-02T00:00:00.000Z";
  // With covered = 2 the summary stands for turns 1 and 2, and run_3 is the first that is kept.
  const checkpoint = {
    summary: `前${covered}轮`,
    firstKeptRunId: `run_${covered + 1}`,
    tokensBefore: 1,
    createdAt,
    coveredFingerprint: coveredMessagesFingerprint(chatTurns(covered)),
  };
  const record = { id: "c", status: "completed", reason: "threshold", level: "summary" } as const;
  return chatTurn(n, { contextCompactions: [{ ...record, createdAt, checkpoint }], ...changes });
}

function restored(messages: readonly ChatMessage[]) {
  const { checkpoint, history } = restoreConversationContext(messages);
  return [checkpoint?.summary, history.map(({ content }) => content).join("")];
}

test("the fingerprint hashes the compact JSON list of the ids", () => {
  // Node's own hash serves as an independent check of the app's SHA-256. Stored checkpoints hold
  // such hashes, so the escaping of quotes and newlines, and the unescaped non-ASCII text, must
  // stay as they are.
  const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");
  expect(coveredMessagesFingerprint([])).toBe(sha256("[]"));
  expect(coveredMessagesFingerprint([{ id: 'a"\n' }, { id: "雨😀" }])).toBe(
    sha256('["a\\"\\n","雨😀"]'),
  );
});

test("only the newest checkpoint counts, and only while what it covers is unchanged", () => {
  const messages = [...chatTurns(2), ...summarizingTurn(3, 1), ...summarizingTurn(4, 2)];
  const without = (id: string) => messages.filter((message) => message.id !== id);
  expect(restored(messages)).toEqual(["前2轮", "问3答3问4答4"]);
  // The older checkpoint would still be valid in both cases.
  expect(restored(without("run_3:user"))).toEqual([undefined, "问1答1问2答2问4答4"]);
  // The prompt of run_3 is still there, but three covered ids instead of four give another
  // fingerprint. Turn 2 then goes missing from the history as well, since it has lost its reply.
  expect(restored(without("run_2:assistant"))).toEqual([undefined, "问1答1问3答3问4答4"]);
});

test("a checkpoint outlives the failure of its run, but one from another device is ignored", () => {
  const failed = summarizingTurn(3, 1, { status: "error" });
  // The failed turn 3 is left out of the history, yet the summary it made of turn 1 still counts.
  expect(restored([...chatTurns(2), ...failed])).toEqual(["前1轮", "问2答2"]);
  // An empty object will do, as only the presence of remote is looked at.
  const synced = summarizingTurn(2, 1, { remote: {} as NonNullable<ChatMessage["remote"]> });
  expect(restored([...chatTurns(1), ...synced])).toEqual([undefined, "问1答1问2答2"]);
});

test("unfinished, appended and mismatched turns are left out", () => {
  const messages = [
    ...chatTurn(1, { status: "cancelled" }),
    ...chatTurn(2, { appendedAt: "2026-01-02" }),
    ...chatTurn(3, { runId: "another" }),
    chatTurn(4)[0],
    ...chatTurn(5),
    chatTurn(5)[1],
  ];
  // Turn 4 has no reply, and the second copy of turn 5's reply has no prompt of its own, so
  // neither adds anything.
  expect(restored(messages)).toEqual([undefined, "问5答5"]);
});

test("a conversation over the restore limits is refused", () => {
  expect(restoreConversationContext(chatTurns(1000)).history).toHaveLength(2000);
  // One case for each limit: 2002 messages, a single message that is too long, and a total that is
  // too long though each message is within its own limit.
  for (const messages of [chatTurns(1001), chatTurns(1, 1_000_000), chatTurns(5, 800_000)]) {
    expect(() => restoreConversationContext(messages)).toThrow("会话超过上下文恢复上限");
  }
});
