import * as v from "valibot";
import { textSchema, trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf, ReportIssue } from "@/domain/core/schema";
import { byTag } from "@/domain/core/schema-fast-path";
import {
  agentRetryFields,
  deltaSchema,
  inputSummarySchema,
  resultSummarySchema,
  runtimeIdSchema,
  toolStatusSchema,
} from "./event-fields";

export const SUBAGENT_TASK_BATCH_MAX_COUNT = 60;
export const SUBAGENT_TASK_KEY_MAX_LENGTH = 40;
export const SUBAGENT_TASK_TEXT_MAX_LENGTH = 20_000;
export const SUBAGENT_SUMMARY_MAX_LENGTH = 20_000;

export const SUBAGENT_DRAW_MIN_COUNT = 2;
export const SUBAGENT_DRAW_MAX_COUNT = 10;
export const SUBAGENT_DRAW_VARIANT_MAX_LENGTH = 1000;
export const SUBAGENT_DRAW_REASON_MAX_LENGTH = 2000;
export const SUBAGENT_DRAW_NOTE_MAX_LENGTH = 4000;

const memberIdSchema = textSchema(1, 120);
const memberNameSchema = textSchema(1, 80);

export const subagentTaskKeySchema = v.pipe(
  v.string(),
  v.maxLength(SUBAGENT_TASK_KEY_MAX_LENGTH),
  v.regex(
    /^[A-Za-z0-9][A-Za-z0-9_-]*$/,
    "A task key starts with a letter or digit and goes on with letters, digits, _ or -.",
  ),
);

const taskPlaceFields = {
  index: wholeNumberSchema(0, SUBAGENT_TASK_BATCH_MAX_COUNT - 1),
  key: subagentTaskKeySchema,
  dependsOn: v.pipe(v.array(subagentTaskKeySchema), v.maxLength(SUBAGENT_TASK_BATCH_MAX_COUNT - 1)),
};

/** Where a task stands among those of its call. */
const subagentBatchTaskSchema = v.strictObject(taskPlaceFields);
export type SubagentBatchTask = RecordOf<typeof subagentBatchTaskSchema>;

/** How often a task is run so that one of the results can be chosen. */
export const subagentDrawCountSchema = wholeNumberSchema(
  SUBAGENT_DRAW_MIN_COUNT,
  SUBAGENT_DRAW_MAX_COUNT,
);
export const subagentCandidateIndexSchema = wholeNumberSchema(0, SUBAGENT_DRAW_MAX_COUNT - 1);

/** The part that a child run plays in a draw. */
const subagentDrawRefSchema = v.variant("role", [
  v.strictObject({
    role: v.literal("candidate"),
    index: subagentCandidateIndexSchema,
    count: subagentDrawCountSchema,
    variant: v.exactOptional(trimmedTextSchema(1, SUBAGENT_DRAW_VARIANT_MAX_LENGTH)),
  }),
  v.strictObject({ role: v.literal("evaluator"), count: subagentDrawCountSchema }),
]);
export type SubagentDrawRef = RecordOf<typeof subagentDrawRefSchema>;

const toolNameSchema = textSchema(0, 120);
// JSON writes an infinite number as null, and the message could not be read again.
const tokensSchema = v.pipe(v.number(), v.finite(), v.minValue(0));

/** What happens inside one child run. */
const subagentActivitySchema = byTag(
  v.variant("type", [
    v.strictObject({
      type: v.literal("started"),
      task: v.exactOptional(textSchema(0, SUBAGENT_TASK_TEXT_MAX_LENGTH)),
    }),
    v.strictObject({
      type: v.literal("model"),
      modelConfigId: runtimeIdSchema,
      label: textSchema(0, 200),
      thinkingLevel: textSchema(0, 120),
    }),
    v.strictObject({ type: v.literal("thinking-delta"), delta: deltaSchema }),
    v.strictObject({ type: v.literal("text-delta"), delta: deltaSchema }),
    v.strictObject({
      type: v.literal("tool-start"),
      toolCallId: runtimeIdSchema,
      toolName: toolNameSchema,
      inputSummary: inputSummarySchema,
    }),
    v.strictObject({
      type: v.literal("tool-end"),
      toolCallId: runtimeIdSchema,
      toolName: toolNameSchema,
      resultSummary: resultSummarySchema,
      status: toolStatusSchema,
    }),
    v.strictObject({ type: v.literal("retry-scheduled"), ...agentRetryFields }),
    v.strictObject({
      type: v.literal("usage"),
      // One attempt of the model: a repeated id replaces the figures reported before.
      observationId: runtimeIdSchema,
      turnId: runtimeIdSchema,
      attempt: wholeNumberSchema(1),
      modelConfigId: runtimeIdSchema,
      status: v.picklist(["completed", "failed", "cancelled"]),
      input: tokensSchema,
      output: tokensSchema,
      cacheRead: tokensSchema,
      cacheWrite: tokensSchema,
      totalTokens: tokensSchema,
    }),
    v.strictObject({
      type: v.literal("completed"),
      status: v.picklist(["completed", "failed", "cancelled", "skipped"]),
      summary: textSchema(0, SUBAGENT_SUMMARY_MAX_LENGTH),
    }),
  ]),
);
export type SubagentActivity = RecordOf<typeof subagentActivitySchema>;

/** One activity of a child run, as runs report it and chat messages keep it. */
export const subagentProgressFields = {
  type: v.literal("subagent"),
  childId: runtimeIdSchema,
  memberId: runtimeIdSchema,
  name: memberNameSchema,
  parentToolCallId: runtimeIdSchema,
  activity: subagentActivitySchema,
  batchTask: v.exactOptional(subagentBatchTaskSchema),
  draw: v.exactOptional(subagentDrawRefSchema),
};

const subagentPlannedTaskSchema = v.strictObject({
  ...taskPlaceFields,
  memberId: memberIdSchema,
  name: memberNameSchema,
  task: trimmedTextSchema(1, SUBAGENT_TASK_TEXT_MAX_LENGTH),
  modelLabel: v.exactOptional(textSchema(0, 200)),
  drawCount: v.exactOptional(subagentDrawCountSchema),
});
export type SubagentPlannedTask = RecordOf<typeof subagentPlannedTaskSchema>;

/** All tasks of one call, reported before the first begins. */
export const subagentPlanProgressFields = {
  type: v.literal("subagent-plan"),
  parentToolCallId: runtimeIdSchema,
  tasks: v.pipe(
    v.array(subagentPlannedTaskSchema),
    v.minLength(1),
    v.maxLength(SUBAGENT_TASK_BATCH_MAX_COUNT),
  ),
};

const subagentDrawPhaseSchema = v.picklist([
  "selecting", // the author chooses
  "evaluating", // the evaluator chooses
  "selected",
  "rejected",
  "failed",
]);

const subagentDrawSelectedBySchema = v.picklist(["user", "evaluator", "only-success"]);

/** How far the choice between the results of a draw has come. */
export const subagentDrawProgressFields = {
  type: v.literal("subagent-draw"),
  parentToolCallId: runtimeIdSchema,
  memberId: memberIdSchema,
  name: memberNameSchema,
  batchTask: v.exactOptional(subagentBatchTaskSchema),
  count: subagentDrawCountSchema,
  phase: subagentDrawPhaseSchema,
  selectedBy: v.exactOptional(subagentDrawSelectedBySchema),
  selectedIndex: v.exactOptional(subagentCandidateIndexSchema),
  selectedChildId: v.exactOptional(runtimeIdSchema),
  reason: v.exactOptional(textSchema(0, SUBAGENT_DRAW_REASON_MAX_LENGTH)),
  note: v.exactOptional(textSchema(0, SUBAGENT_DRAW_NOTE_MAX_LENGTH)),
};

interface DrawProgress {
  readonly phase: v.InferOutput<typeof subagentDrawPhaseSchema>;
  readonly selectedBy?: string;
  readonly selectedIndex?: number;
}

export function validateSubagentDrawProgress(draw: DrawProgress, report: ReportIssue): void {
  const selected = draw.phase === "selected";
  if (
    (draw.selectedBy !== undefined) !== selected ||
    (draw.selectedIndex !== undefined) !== selected
  ) {
    report(["selectedBy"], "Only a selected draw names its selection.");
  }
}
