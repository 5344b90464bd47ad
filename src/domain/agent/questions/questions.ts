/*
 * Defines the stored form of a question set, of the draw it may carry and of the author's answer,
 * and derives the TypeScript types from the schemas. Field shapes come first at each level,
 * followed by rules that compare fields: options within a question, candidates within a draw, then
 * ids, status and draw shape across the set. An answer is checked here only for being consistent
 * in itself, since its schema never sees the questions.
 */
import * as v from "valibot";
import {
  agentProjectIdSchema,
  agentRuntimeIdentifierSchema,
  agentTimestampSchema,
  agentWorkspaceTypeSchema,
} from "@/domain/agent/fields";
import {
  SUBAGENT_DRAW_MAX_COUNT,
  SUBAGENT_DRAW_MIN_COUNT,
  SUBAGENT_DRAW_VARIANT_MAX_LENGTH,
  SUBAGENT_TASK_TEXT_MAX_LENGTH,
  subagentCandidateIndexSchema,
  subagentDrawCountSchema,
  subagentTaskKeySchema,
} from "@/domain/conversation/replies/subagent-events";
import { textSchema, trimmedTextSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import { projectMatchesWorkspaceType } from "@/domain/core/workspace-records";

/**
 * Holds for sets without a draw and for the length of a multi-select answer. Draw questions may
 * exceed it, as they need an option for each candidate and one more.
 */
export const AGENT_QUESTION_MAX_OPTIONS = 5;
/** One option for each candidate, and one that rejects them all. */
const SUBAGENT_DRAW_QUESTION_MAX_OPTIONS = SUBAGENT_DRAW_MAX_COUNT + 1;
const SUBAGENT_DRAW_CANDIDATE_TEXT_MAX_LENGTH = 20_000;
const SUBAGENT_DRAW_FALLBACK_REASON_MAX_LENGTH = 2000;

const questionIdSchema = prefixedWorkspaceIdSchema("question");
const optionIdSchema = prefixedWorkspaceIdSchema("option");
/** The agent's own id for a question or option; answers are returned under these ids. */
const publicIdSchema = textSchema(1, 80);

/**
 * The description may be empty, which the options of a draw question make use of.
 */
const agentQuestionOptionSchema = v.strictObject({
  id: optionIdSchema,
  publicId: v.exactOptional(publicIdSchema),
  label: trimmedTextSchema(1, 120),
  description: trimmedTextSchema(0, 500),
});
export type AgentQuestionOption = RecordOf<typeof agentQuestionOptionSchema>;

/**
 * An item can't tell whether it belongs to a draw, so it allows the larger draw limit; the set
 * applies the lower one. Exactly one option is refused because it leaves nothing to choose.
 */
const agentQuestionItemSchema = v.pipe(
  v.strictObject({
    id: questionIdSchema,
    publicId: v.exactOptional(publicIdSchema),
    header: v.exactOptional(textSchema(1, 40)),
    multiSelect: v.exactOptional(v.boolean()),
    prompt: trimmedTextSchema(1, 1000),
    options: v.pipe(
      v.array(agentQuestionOptionSchema),
      v.maxLength(SUBAGENT_DRAW_QUESTION_MAX_OPTIONS),
      v.check(
        (options) => options.length !== 1,
        "A question offers several options, or none for a free answer.",
      ),
    ),
  }),
  rules(({ options }, report) => {
    // Option ids need to be unique within their own question only; two questions of a set may
    // offer the same ids.
    if (!areDistinct(options.map(({ id }) => id))) report(["options"], "Duplicate option id.");
  }),
);
export type AgentQuestionItem = RecordOf<typeof agentQuestionItemSchema>;

/**
 * `index` is the zero-based position among the started draws, so it can skip numbers when some
 * didn't finish.
 */
const agentQuestionDrawCandidateSchema = v.strictObject({
  optionId: optionIdSchema,
  index: subagentCandidateIndexSchema,
  childId: textSchema(1, 512),
  text: textSchema(1, SUBAGENT_DRAW_CANDIDATE_TEXT_MAX_LENGTH),
  variant: v.exactOptional(textSchema(1, SUBAGENT_DRAW_VARIANT_MAX_LENGTH)),
});
export type AgentQuestionDrawCandidate = RecordOf<typeof agentQuestionDrawCandidateSchema>;

/** The results of one task among which the author chooses. */
const agentQuestionDrawSchema = v.pipe(
  v.strictObject({
    parentToolCallId: textSchema(1, 512),
    memberId: textSchema(1, 120),
    name: trimmedTextSchema(1, 80),
    taskKey: v.exactOptional(subagentTaskKeySchema),
    task: textSchema(1, SUBAGENT_TASK_TEXT_MAX_LENGTH),
    count: subagentDrawCountSchema,
    // Only the candidates that finished; more may have been started.
    candidates: v.pipe(
      v.array(agentQuestionDrawCandidateSchema),
      v.minLength(SUBAGENT_DRAW_MIN_COUNT),
      v.maxLength(SUBAGENT_DRAW_MAX_COUNT),
    ),
    fallbackReason: v.exactOptional(textSchema(1, SUBAGENT_DRAW_FALLBACK_REASON_MAX_LENGTH)),
  }),
  rules(({ count, candidates }, report) => {
    if (candidates.length > count) {
      report(["candidates"], "A draw cannot have more candidates than draws.");
    }
    // With a count of 3, positions 0 and 2 are fine, while 0 and 0 or 0 and 3 are refused.
    // Distinct option ids also keep a pick from matching two candidates.
    const distinctPositions =
      areDistinct(candidates.map(({ optionId }) => optionId)) &&
      areDistinct(candidates.map(({ childId }) => childId)) &&
      areDistinct(candidates.map(({ index }) => index)) &&
      candidates.every(({ index }) => index < count);
    if (!distinctPositions) {
      report(["candidates"], "Draw candidates must be distinct positions of this draw.");
    }
  }),
);
export type AgentQuestionDraw = RecordOf<typeof agentQuestionDrawSchema>;

/** One to three questions that an agent waits on. */
export const agentQuestionSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    id: questionIdSchema,
    runId: agentRuntimeIdentifierSchema,
    projectId: agentProjectIdSchema,
    workspaceType: agentWorkspaceTypeSchema,
    questions: v.pipe(v.array(agentQuestionItemSchema), v.minLength(1), v.maxLength(3)),
    draw: v.exactOptional(agentQuestionDrawSchema),
    status: v.picklist(["pending", "answered", "cancelled"]),
    createdAt: agentTimestampSchema,
    answeredAt: v.nullable(agentTimestampSchema),
  }),
  rules((set, report) => {
    if (!projectMatchesWorkspaceType(set.projectId, set.workspaceType)) {
      report(["projectId"], "Project/type mismatch.");
    }
    // The set's own id is compared along with the question ids, as they all share the `question`
    // prefix.
    if (!areDistinct([set.id, ...set.questions.map(({ id }) => id)])) {
      report(["questions"], "Question ids must be unique.");
    }
    // Status and time must agree both ways: an answered set has a time, and a pending or cancelled
    // one has null.
    if ((set.status === "answered") !== (set.answeredAt !== null)) {
      report(["answeredAt"], "Answer timestamp mismatch.");
    }
    // A draw replaces the general option limit with its own shape rule, which ties the number of
    // options to the candidates.
    if (set.draw) {
      validateDrawQuestionShape(set, report);
    } else if (set.questions.some(({ options }) => options.length > AGENT_QUESTION_MAX_OPTIONS)) {
      report(["questions"], "Too many options.");
    }
  }),
);
export type AgentQuestion = RecordOf<typeof agentQuestionSchema>;

/** A draw is one question with one option for each candidate and one that rejects them all. */
function validateDrawQuestionShape(
  { draw, questions }: Pick<AgentQuestion, "draw" | "questions">,
  report: ReportIssue,
): void {
  if (!draw) return;
  const [item, ...others] = questions;
  // Stops after this report, because the option check below needs the one item to exist.
  if (!item || others.length > 0 || item.multiSelect === true) {
    report(["questions"], "A draw question has one single-choice item.");
    return;
  }
  const optionIds = new Set(item.options.map(({ id }) => id));
  // Two candidates require three options. As option ids are already unique within the item and
  // among the candidates, one more option than candidates, with all candidates present, leaves
  // exactly one over. `drawRejectOptionId` depends on that to recognise the rejection.
  const oneOptionMore = item.options.length === draw.candidates.length + 1;
  if (!oneOptionMore || !draw.candidates.every(({ optionId }) => optionIds.has(optionId))) {
    const options = ["questions", 0, "options"];
    report(options, "Options must be the candidates plus one reject option.");
  }
}

/**
 * Holds one of three forms: a single option, a free text, or a list of options with an optional
 * remark.
 */
const agentQuestionSelectionSchema = v.pipe(
  v.strictObject({
    questionId: questionIdSchema,
    optionId: v.nullable(optionIdSchema),
    text: v.nullable(trimmedTextSchema(1, 2000)),
    optionIds: v.exactOptional(
      v.pipe(v.array(optionIdSchema), v.minLength(1), v.maxLength(AGENT_QUESTION_MAX_OPTIONS)),
    ),
  }),
  rules(({ optionId, text, optionIds }, report) => {
    // A list takes the place of `optionId`, which must then be null; `text` is not restricted
    // here.
    if (optionIds) {
      if (optionId !== null || !areDistinct(optionIds)) {
        report([], "Multi-select answers must contain unique options.");
      }
    } else if ((optionId === null) === (text === null)) {
      report([], "Choose exactly one option or provide one free-text answer.");
    }
  }),
);
export type AgentQuestionSelection = RecordOf<typeof agentQuestionSelectionSchema>;

/** The author's answer. `validateQuestionResult` checks it against its question set. */
export const agentQuestionAnswerSchema = v.pipe(
  v.strictObject({
    questionSetId: questionIdSchema,
    selections: v.pipe(v.array(agentQuestionSelectionSchema), v.minLength(1), v.maxLength(3)),
    answeredAt: agentTimestampSchema,
  }),
  rules(({ selections }, report) => {
    // Two selections for one question would leave it open which counts, so they are refused even
    // before the set is known.
    if (!areDistinct(selections.map(({ questionId }) => questionId))) {
      report(["selections"], "Duplicate question answer.");
    }
  }),
);
export type AgentQuestionAnswer = RecordOf<typeof agentQuestionAnswerSchema>;
