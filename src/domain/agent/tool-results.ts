/*
 * Defines what a tool call hands back: text for the model, and a record of the outcome, told apart
 * by `kind`, for the rest of the program. Two small readers take a proposal id from a result and a
 * checked workspace id from a question. A separate check decides whether an answer to a question
 * set is complete: it matches selections to questions by id, then tests each against the options
 * that its question offers.
 */
import * as v from "valibot";
import { areDistinct } from "@/domain/core/distinct";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import { parse, type RecordOf } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import { readSubagentDrawAnswer } from "./draw-questions";
import type {
  AgentQuestion,
  AgentQuestionAnswer,
  AgentQuestionItem,
  AgentQuestionSelection,
} from "./questions";
import { contentRevisionSchema } from "./revisions";
import { agentDocumentTextSchema, agentProjectIdSchema, writingAgentTargetSchema } from "./targets";

/**
 * Part of each kind below, so details with another version fail to parse.
 */
const schemaVersion = v.literal(1);
const diagnosticsSchema = v.pipe(v.array(trimmedTextSchema(1, 2000)), v.maxLength(1000));

/** What kind of outcome a tool call had, for everybody but the model. */
export const agentToolResultDetailsSchema = v.variant("kind", [
  v.strictObject({
    schemaVersion,
    kind: v.literal("read"),
    target: writingAgentTargetSchema,
    title: workspaceTitleSchema,
    revision: contentRevisionSchema,
    complete: v.boolean(),
    diagnostics: diagnosticsSchema,
  }),
  v.strictObject({
    schemaVersion,
    kind: v.literal("list"),
    complete: v.boolean(),
    itemCount: wholeNumberSchema(0),
    diagnostics: diagnosticsSchema,
  }),
  v.strictObject({
    schemaVersion,
    kind: v.literal("resource"),
    action: v.picklist(["query-material", "load-skill"]),
    complete: v.boolean(),
    itemCount: wholeNumberSchema(0),
    diagnostics: diagnosticsSchema,
  }),
  v.strictObject({
    schemaVersion,
    kind: v.literal("proposal"),
    proposalId: prefixedWorkspaceIdSchema("proposal"),
    proposalRevision: wholeNumberSchema(1),
    summary: trimmedTextSchema(1, 10_000),
    targetLane: trimmedTextSchema(1, 512),
  }),
  v.strictObject({
    schemaVersion,
    kind: v.literal("question"),
    questionId: prefixedWorkspaceIdSchema("question"),
    outcome: v.picklist(["answered", "cancelled"]),
  }),
  v.strictObject({ schemaVersion, kind: v.literal("none") }),
]);
export type AgentToolResultDetails = RecordOf<typeof agentToolResultDetailsSchema>;

export const writingAgentToolResultSchema = v.strictObject({
  // What the model reads.
  content: agentDocumentTextSchema,
  details: agentToolResultDetailsSchema,
});
export type WritingAgentToolResult = RecordOf<typeof writingAgentToolResultSchema>;

export function proposalIdFromToolResult({ details }: WritingAgentToolResult): string | null {
  return details.kind === "proposal" ? details.proposalId : null;
}

/** Whether an answer fits its question set: one fitting selection for each question. */
export function validateQuestionResult(set: AgentQuestion, answer: AgentQuestionAnswer): boolean {
  if (answer.questionSetId !== set.id) return false;
  // A draw set is judged as a whole by its own reader; the per-question rules below do not apply
  // to it.
  if (set.draw) return readSubagentDrawAnswer(set, answer) !== undefined;

  const { selections } = answer;
  const questionById = new Map(set.questions.map((question) => [question.id, question]));
  // Equal counts, distinct ids and known questions together mean that each question is answered
  // exactly once. With questions a and b, the selections a, a have the right count but fail on
  // distinctness.
  return (
    selections.length === questionById.size &&
    areDistinct(selections.map(({ questionId }) => questionId)) &&
    selections.every((selection) =>
      selectionFits(questionById.get(selection.questionId), selection),
    )
  );
}

function selectionFits(
  question: AgentQuestionItem | undefined,
  { optionId, optionIds, text }: AgentQuestionSelection,
): boolean {
  // The lookup gives undefined for a selection that names a question outside the set.
  if (!question) return false;
  const offered = new Set(question.options.map(({ id }) => id));
  const blank = text !== null && text.trim() === "";
  // An empty array is truthy, so it enters this branch and the length test refuses it. Several
  // options may come with a written remark, but not with a blank one.
  if (optionIds) {
    return (
      question.multiSelect === true &&
      optionId === null &&
      !blank &&
      optionIds.length > 0 &&
      areDistinct(optionIds) &&
      optionIds.every((id) => offered.has(id))
    );
  }
  // One option and a text exclude each other. With no option, the text has to carry the answer, so
  // null or white space fails below.
  if (optionId !== null) return text === null && offered.has(optionId);
  return text !== null && !blank;
}

/**
 * Parses the id instead of passing it on as it is, so one of the wrong form throws here.
 */
export function workspaceIdFromQuestion({ projectId }: AgentQuestion): string {
  return parse(agentProjectIdSchema, projectId);
}
