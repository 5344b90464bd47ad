import { expect, test } from "vitest";
import type { AgentMessage } from "@/agent/loop/messages";
import { getOrThrow } from "@/agent/standalone/results/result";
import {
  fauxAssistantMessage,
  fauxText,
  fauxThinking,
  fauxToolCall,
} from "@/agent/standalone/scripted/replies";
import { buildSessionContext } from "@/agent/standalone/sessions/context";
import type { SessionEntry } from "@/agent/standalone/sessions/entries";
import { InMemorySessionRepo } from "@/agent/standalone/sessions/memory-repo";
import type { AssistantMessage, Message } from "@/agent/transport/messages/message";
import { zeroUsage } from "@/agent/transport/messages/model";
import { contentText } from "@/agent/transport/messages/system-messages";
import { webRandom } from "@/platform/web-random";
import { callsReply, failureReply } from "../../../../tests/support/agent/agent-loop";
import { branchOf, scriptedModels, userMessage } from "../../../../tests/support/agent/standalone";
import {
  collectEntriesForBranchSummary,
  generateBranchSummary,
  prepareBranchEntries,
} from "./branch-summary";
import { compact } from "./compact";
import { findCutPoint } from "./cut-point";
import { DEFAULT_COMPACTION_SETTINGS, prepareCompaction } from "./preparation";
import { BRANCH_SUMMARY_PROMPT, TURN_PREFIX_PROMPT, UPDATE_SUMMARY_PROMPT } from "./prompts";
import { estimateContextTokens, getLastAssistantUsage } from "./tokens";
import { serializeConversation } from "./transcript";

// Each of these is one token.
const user = userMessage("问");
const reply = fauxAssistantMessage("答");
const toolResult = (text = "果"): Message => ({
  ...{ role: "toolResult", toolCallId: "1", toolName: "read", isError: false, timestamp: 1 },
  content: [fauxText(text)],
});

function summarizer(...replies: readonly AssistantMessage[]) {
  const { faux, models, model } = scriptedModels({
    models: [{ id: "m", maxTokens: 0, reasoning: true }],
  });
  const requests: object[] = [];
  faux.setResponses(
    replies.map((next) => ({ messages }, options) => {
      requests.push({ ...options, text: contentText(messages.at(-1)?.content ?? "") });
      return next;
    }),
  );
  return { models, model, random: webRandom, requests };
}

function prepared(entries: readonly SessionEntry[]) {
  const settings = { ...DEFAULT_COMPACTION_SETTINGS, keepRecentTokens: 1 };
  return getOrThrow(prepareCompaction(entries, settings)) ?? expect.unreachable();
}

test("only the usage of a reply after the last compaction counts", () => {
  const used = (totalTokens: number, timestamp: number): AssistantMessage => ({
    ...reply,
    usage: { ...zeroUsage(), totalTokens },
    timestamp,
  });
  const old = used(9000, 100);
  const compaction = {
    type: "compaction",
    summary: "摘",
    tokensBefore: 0,
    retainedTail: [old],
  } as const;
  const sizeOf = (entries: readonly SessionEntry[]) => [
    estimateContextTokens(buildSessionContext(entries).messages).tokens,
    getLastAssistantUsage(entries)?.totalTokens,
  ];
  expect(sizeOf(branchOf(old, user, { ...used(5, 100), stopReason: "error" }))).toEqual([
    9002, 9000,
  ]);
  expect(sizeOf(branchOf(old, compaction, user))).toEqual([3, undefined]);
  expect(sizeOf(branchOf(old, compaction, used(50, 101), user))).toEqual([51, 50]);
});

const modelChange = { type: "model_change", provider: "p", modelId: "m" } as const;

test.each<[string, SessionEntry[], number, number, number]>([
  ["between turns", branchOf(user, reply, user, reply), 2, 2, -1],
  ["inside a turn, never at a tool result", branchOf(user, reply, toolResult(), reply), 2, 3, 0],
  ["at the start when all fits", branchOf(user, reply), 9, 0, -1],
  ["at the start when only tool results follow", branchOf(user, reply, toolResult()), 1, 0, -1],
  ["before a change of settings", branchOf(user, reply, modelChange, user), 1, 2, 0],
])("the cut falls %s", (_name, entries, keep, firstKeptEntryIndex, turnStartIndex) => {
  expect(findCutPoint(entries, 0, entries.length, keep)).toEqual({
    firstKeptEntryIndex,
    turnStartIndex,
    isSplitTurn: turnStartIndex >= 0,
  });
});

test("a second compaction folds in the first, and summarises a split turn apart", async () => {
  const details = { readFiles: ["a", "b"], modifiedFiles: [] };
  const entries = branchOf(
    {
      type: "compaction",
      summary: "旧",
      tokensBefore: 0,
      retainedTail: [userMessage("留")],
      details,
    },
    user,
    callsReply([{ name: "edit", arguments: { path: "b" } }]),
    toolResult(),
    reply,
  );
  const { models, model, requests } = summarizer(
    failureReply("503"),
    fauxAssistantMessage("史"),
    fauxAssistantMessage("前"),
  );
  const retry = { enabled: true, maxRetries: 1, baseDelayMs: 0 };
  const result = await compact(
    prepared(entries),
    models,
    model,
    webRandom,
    "人物",
    undefined,
    "high",
    retry,
  );
  expect(getOrThrow(result)).toMatchObject({
    summary:
      "史\n\n---\n\n**Turn Context (split turn):**\n\n前\n\n<read-files>\na\n</read-files>\n\n<modified-files>\nb\n</modified-files>",
    retainedTail: [reply],
    usage: { output: 2 },
  });
  expect(requests.slice(1)).toMatchObject([
    {
      text: `<conversation>\n[User]: 留\n</conversation>\n\n<previous-summary>\n旧\n</previous-summary>\n\n${UPDATE_SUMMARY_PROMPT}\n\nAdditional focus: 人物`,
      ...{ maxTokens: 13_107, reasoning: "high", cacheRetention: "none" },
    },
    {
      text: `<conversation>\n[User]: 问\n\n[Assistant tool calls]: edit(path="b")\n\n[Tool result]: 果\n</conversation>\n\n${TURN_PREFIX_PROMPT}`,
      maxTokens: 8192,
    },
  ]);
  expect(
    getOrThrow(prepareCompaction(entries.slice(0, 1), DEFAULT_COMPACTION_SETTINGS)),
  ).toBeUndefined();
});

test.each<[AgentMessage[], AssistantMessage, string, string]>([
  [
    [user, reply, user, reply],
    failureReply("400"),
    "summarization_failed",
    "Summarization failed: 400",
  ],
  [
    [user, reply],
    failureReply("400"),
    "summarization_failed",
    "Turn prefix summarization failed: 400",
  ],
  [
    [user, reply],
    { ...reply, stopReason: "aborted" },
    "aborted",
    "Turn prefix summarization aborted",
  ],
])("a failed request ends the compaction (%#)", async (messages, failure, code, message) => {
  const { models, model, requests } = summarizer(failure, reply);
  const result = await compact(prepared(branchOf(...messages)), models, model, webRandom);
  expect(result).toMatchObject({ error: { name: "CompactionError", code, message } });
  expect(requests).toHaveLength(1);
});

test("a transcript labels every part, and cuts a tool result between characters", () => {
  const blocks = [
    fauxToolCall("f", { a: "文", n: 1 }),
    fauxText("a"),
    fauxThinking("想"),
    fauxText("b"),
  ];
  const long = "x".repeat(1999);
  expect(
    serializeConversation([fauxAssistantMessage(blocks), toolResult(""), toolResult(`${long}𠮷`)]),
  ).toBe(
    `[Assistant thinking]: 想\n\n[Assistant]: a\nb\n\n[Assistant tool calls]: f(a="文", n=1)\n\n[Tool result]: ${long}\n\n[... 2 more characters truncated]`,
  );
});

test("an abandoned branch is summarised from the common ancestor on, without tool results", async () => {
  const session = await new InMemorySessionRepo(webRandom).create();
  const root = await session.appendMessage(userMessage("根"));
  await session.appendMessage(callsReply([{ name: "read", arguments: { path: "a" } }]));
  const oldLeaf = await session.appendMessage(toolResult());
  await session.moveLane("main", root);
  const target = await session.appendMessage(user);
  const { entries, commonAncestorId } = await collectEntriesForBranchSummary(
    session,
    oldLeaf,
    target,
  );
  expect(commonAncestorId).toBe(root);

  const { requests, ...options } = summarizer(reply, failureReply("400"));
  expect(getOrThrow(await generateBranchSummary(entries, options)).summary).toMatch(
    /exploration:\n\n答\n\n<read-files>\na\n<\/read-files>$/,
  );
  const text = `<conversation>\n[Assistant tool calls]: read(path="a")\n</conversation>\n\n${BRANCH_SUMMARY_PROMPT}`;
  expect(requests).toMatchObject([{ text, maxTokens: 2048 }]);
  expect(await generateBranchSummary(entries, options)).toMatchObject({
    error: { message: "Branch summary failed: 400" },
  });
  expect(getOrThrow(await generateBranchSummary([], options)).summary).toBe(
    "No content to summarize",
  );
});

test("only a summary may overrun a branch's budget, and only while a tenth of it is left", () => {
  const summary = { type: "branch_summary", summary: "摘".repeat(40), fromId: "" } as const;
  const ofTokens = (tokens: number) => userMessage("字".repeat(4 * tokens));
  const branches = [
    branchOf(user, summary, ofTokens(8)),
    branchOf(user, summary, ofTokens(9)),
    branchOf(user, ofTokens(10), ofTokens(8)),
  ];
  expect(branches.map((entries) => prepareBranchEntries(entries, 10).totalTokens)).toEqual([
    18, 9, 8,
  ]);
});
