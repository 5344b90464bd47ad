/*
 * Feeds plain objects through the event schema and checks both directions: well-formed events come
 * out unchanged, and malformed ones fail with an error that starts at the offending field. The
 * fixtures build on one another: `run` is the envelope that the cases share, and `child`, `draw`
 * and `question` are bodies that fit it. Cases are spread over `run`, so a row can break a single
 * field and leave the rest valid.
 */
import { describe, expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { writingAgentEventSchema } from "./run-events";

const NOW = "2026-12-17T16:00:31.123Z";
/**
 * A matching pair: the "longbook_1" id goes with the type "long". Changing only one of the two
 * makes all cases built on it fail.
 */
const run = {
  runId: "run-1",
  projectId: "longbook_1",
  workspaceType: "long",
  sequence: 0,
  occurredAt: NOW,
};
const child = {
  type: "subagent",
  childId: "c",
  memberId: "m",
  name: "润色",
  parentToolCallId: "t",
};
const draw = {
  type: "subagent-draw",
  parentToolCallId: "t",
  memberId: "m",
  name: "润色",
  count: 3,
};
/**
 * Repeats the ids of `run`, because a question event is refused when its run, project or type
 * differs from that of the event around it.
 */
const question = {
  schemaVersion: 1,
  id: "question_set",
  runId: "run-1",
  projectId: "longbook_1",
  workspaceType: "long",
  questions: [{ id: "question_1", prompt: "写谁？", options: [] }],
  status: "pending",
  createdAt: NOW,
  answeredAt: null,
};
/**
 * The fraction is deliberate: 10 + 0.5 gives 10.5, and usage has to come through without rounding.
 */
const usage = { input: 10, output: 0.5, cacheRead: 0, cacheWrite: 0, totalTokens: 10.5 };

// Several rows sit at the edges: an empty delta, a delta of 60,000 characters, an input summary of
// 3000, task index 59, and draw index 9 of 10. Tightening a limit in the schemas shows up here
// first.
test.each<[string, Record<string, unknown>]>([
  ["run-start", { activeTarget: { workspaceType: "long", kind: "arc", id: "arc_1" } }],
  ["thinking-delta", { delta: "" }],
  ["text-delta", { delta: "雪".repeat(60_000) }],
  ["tool-start", { toolCallId: "t", toolName: "web_fetch", inputSummary: "字".repeat(3000) }],
  ["tool-end", { toolCallId: "t", toolName: "read", status: "failed", resultSummary: "" }],
  ["proposal-staged", { proposalId: "proposal_1", proposalRevision: 1, summary: "改写第一章" }],
  [
    "library-proposal-staged",
    { summary: "", reference: { id: "p", domain: "skill", libraryId: "lib" } },
  ],
  ["question", { question }],
  ["context-usage", { contextTokens: 1 }],
  ["context-compaction", { phase: "failed", reason: "overflow", errorMessage: "模型没有回答" }],
  [
    "retry-scheduled",
    { summary: "", nextAttempt: 2, maxAttempts: 3, retryAt: NOW, discardedTextLength: 12 },
  ],
  ["run-end", { status: "failed", message: "", error: { code: "network", message: "断开" } }],
  [
    "subagent",
    { ...child, activity: { type: "tool-start", toolCallId: "t", toolName: "", inputSummary: "" } },
  ],
  [
    "subagent",
    {
      ...child,
      activity: {
        type: "usage",
        observationId: "o",
        turnId: "t",
        attempt: 1,
        modelConfigId: "m",
        status: "completed",
        ...usage,
      },
      batchTask: { index: 59, key: "a", dependsOn: ["b"] },
      draw: { role: "candidate", index: 9, count: 10, variant: "更冷" },
    },
  ],
  [
    "subagent-plan",
    {
      parentToolCallId: "t",
      tasks: [
        { index: 0, key: "a", dependsOn: [], memberId: "m", name: "润色", task: "润色第一章" },
      ],
    },
  ],
  ["subagent-draw", { ...draw, phase: "selected", selectedBy: "user", selectedIndex: 0 }],
])("%s is kept as it was reported", (type, fields) => {
  // `fields` is spread last, so the `type` held in `child` and `draw` wins over the row's name;
  // the two have to agree.
  const event = { ...run, type, ...fields };
  // Comparing with the input proves that parsing neither trims, shortens nor fills in a value.
  expect(parse(writingAgentEventSchema, event)).toEqual(event);
});

describe("refuses", () => {
  const text = { type: "text-delta", delta: "雪" };
  const start = { type: "run-start", activeTarget: null };
  // A sound target by itself, so its refusals come from the comparison with the run: "short"
  // against "long" in one row, against null in the other.
  const shortDraft = { workspaceType: "short", kind: "draft", id: "draft" };
  // Has neither `level` nor `errorMessage`; the rows add what makes it contradict itself, such as
  // a checkpoint at the "prune" level.
  const compaction = { type: "context-compaction", phase: "completed", reason: "idle" };
  const checkpoint = { summary: "前情", tokensBefore: 1, createdAt: NOW };

  // The first column is the start of the expected error, path before message. Where only a field
  // name stands, as for "sequence", the wording of the message is left open.
  test.each<[string, Record<string, unknown>]>([
    ["projectId: Project/type nullability mismatch.", { ...text, workspaceType: null }],
    ["projectId: Project/type mismatch.", { ...text, projectId: "book_1" }],
    ["activeTarget: Target/type mismatch.", { ...start, activeTarget: shortDraft }],
    [
      "activeTarget: Target/type mismatch.",
      { ...start, activeTarget: shortDraft, projectId: null, workspaceType: null },
    ],
    ["question: Question/run mismatch.", { type: "question", question, runId: "run-2" }],
    [
      "question: Question/run mismatch.",
      { type: "question", question, projectId: null, workspaceType: null },
    ],
    [
      "selectedBy: Only a selected draw names its selection.",
      { ...draw, phase: "selected", selectedBy: "user" },
    ],
    [
      "selectedBy: Only a selected draw names its selection.",
      { ...draw, phase: "failed", selectedBy: "user", selectedIndex: 0 },
    ],
    [
      "errorMessage: A failed compaction must explain the failure.",
      { ...compaction, phase: "failed" },
    ],
    [
      "checkpoint: Only summary compaction produces a checkpoint.",
      { ...compaction, level: "prune", checkpoint },
    ],
    ["sequence", { ...text, sequence: 1.5 }],
    ["toolName", { type: "tool-start", toolCallId: "t", toolName: "", inputSummary: "" }],
    ["further", { ...text, further: 1 }],
    ["type", { ...text, type: "text" }],
  ])("%s", (issue, fields) => {
    // The text becomes a pattern unescaped, so its full stops match any character. Only the start
    // is anchored, which is what lets a bare field name suffice.
    expect(() => parse(writingAgentEventSchema, { ...run, ...fields })).toThrow(
      new RegExp(`^${issue}`),
    );
  });
});

// Counterpart of the first refusal above: null is accepted for both fields together, not for one
// alone.
test("a run outside any work has neither project nor type", () => {
  const event = { ...run, projectId: null, workspaceType: null, type: "text-delta", delta: "" };
  expect(parse(writingAgentEventSchema, event)).toEqual(event);
});
