/*
 * Defines the shape of what a run reports and checks that the parts of an event agree with one
 * another. An event is first matched by its `type` to one strict object, which combines the common
 * run fields with those of its kind. Rules that need several fields follow: compactions and draws
 * have their own, and the last step compares project, workspace type, target and question for the
 * whole union. The order of events within a run is not checked here, since the schema sees one
 * event at a time.
 */
import * as v from "valibot";
import { libraryProposalReferenceSchema } from "@/domain/conversation/chat-message";
import {
  contextCompactionErrorSchema,
  contextCompactionLevelSchema,
  contextCompactionReasonSchema,
  conversationCheckpointSchema,
  validateContextCompactionShape,
} from "@/domain/conversation/compaction/context-compaction";
import {
  agentRetryFields,
  eventSummarySchema,
  inputSummarySchema,
  resultSummarySchema,
  runEndFields,
  toolStatusSchema,
} from "@/domain/conversation/replies/event-fields";
import {
  subagentDrawProgressFields,
  subagentPlanProgressFields,
  subagentProgressFields,
  validateSubagentDrawProgress,
} from "@/domain/conversation/replies/subagent-events";
import { appErrorSchema } from "@/domain/core/app-error";
import { textSchema, trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { byTag } from "@/domain/core/schema-fast-path";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import { projectMatchesWorkspaceType } from "@/domain/core/workspace-records";
import {
  agentProjectIdSchema,
  agentRuntimeIdentifierSchema,
  agentTimestampSchema,
  agentWorkspaceTypeSchema,
} from "./fields";
import { agentQuestionSchema } from "./questions/questions";
import { writingAgentTargetSchema } from "./targets";

/**
 * Spread into every event below. Nullable is not optional: a run outside any work must still carry
 * both keys, with null in them. `sequence` may start at 0 and must be whole, so 1.5 is refused.
 */
const runFields = {
  runId: agentRuntimeIdentifierSchema,
  // Both null in a run outside any work.
  projectId: v.nullable(agentProjectIdSchema),
  workspaceType: v.nullable(agentWorkspaceTypeSchema),
  sequence: wholeNumberSchema(0),
  occurredAt: agentTimestampSchema,
};

/**
 * Shared by the start and the end of a call, so both accept the same names. A name of 1 to 120
 * characters passes whether or not such a tool exists; an empty one does not.
 */
const toolCallFields = {
  toolCallId: agentRuntimeIdentifierSchema,
  // Models make some up.
  toolName: textSchema(1, 120),
};

/**
 * The objects are strict: a field that its event type doesn't list is an error, so a new field has
 * to be added here before an event may carry it. Optional fields use `exactOptional`, which lets a
 * key be missing but refuses an explicit undefined. For compactions, the shared shape check
 * expects a `failed` flag, which is derived from the phase: "failed" gives true, "started" and
 * "completed" give false.
 */
const eventByTypeSchema = byTag(
  v.variant("type", [
    v.strictObject({
      ...runFields,
      type: v.literal("run-start"),
      // What the author had in focus.
      activeTarget: v.nullable(writingAgentTargetSchema),
    }),
    v.strictObject({ ...runFields, type: v.literal("thinking-delta"), delta: v.string() }),
    v.strictObject({ ...runFields, type: v.literal("text-delta"), delta: v.string() }),
    v.strictObject({
      ...runFields,
      type: v.literal("tool-start"),
      ...toolCallFields,
      inputSummary: inputSummarySchema,
    }),
    v.strictObject({
      ...runFields,
      type: v.literal("tool-end"),
      ...toolCallFields,
      status: toolStatusSchema,
      resultSummary: resultSummarySchema,
    }),
    v.strictObject({
      ...runFields,
      type: v.literal("proposal-staged"),
      proposalId: prefixedWorkspaceIdSchema("proposal"),
      proposalRevision: wholeNumberSchema(1),
      summary: trimmedTextSchema(1, 2000),
    }),
    v.strictObject({
      ...runFields,
      type: v.literal("library-proposal-staged"),
      summary: eventSummarySchema,
      reference: libraryProposalReferenceSchema,
    }),
    v.strictObject({ ...runFields, type: v.literal("question"), question: agentQuestionSchema }),
    v.strictObject({
      ...runFields,
      type: v.literal("context-usage"),
      contextTokens: wholeNumberSchema(1),
    }),
    v.pipe(
      v.strictObject({
        ...runFields,
        type: v.literal("context-compaction"),
        phase: v.picklist(["started", "completed", "failed"]),
        reason: contextCompactionReasonSchema,
        level: v.exactOptional(contextCompactionLevelSchema),
        tokensBefore: v.exactOptional(wholeNumberSchema(0)),
        tokensAfter: v.exactOptional(wholeNumberSchema(0)),
        checkpoint: v.exactOptional(conversationCheckpointSchema),
        omittedTurns: v.exactOptional(wholeNumberSchema(1)),
        errorMessage: v.exactOptional(contextCompactionErrorSchema),
        summaryModelFallback: v.exactOptional(v.boolean()),
      }),
      rules((event, report) =>
        validateContextCompactionShape({ ...event, failed: event.phase === "failed" }, report),
      ),
    ),
    v.strictObject({
      ...runFields,
      type: v.literal("retry-scheduled"),
      ...agentRetryFields,
      // How many UTF-16 units the failed attempt had streamed; they are removed from the reply.
      discardedTextLength: v.exactOptional(wholeNumberSchema(1)),
    }),
    v.strictObject({
      ...runFields,
      type: v.literal("run-end"),
      ...runEndFields,
      error: v.exactOptional(appErrorSchema),
    }),
    v.strictObject({ ...runFields, ...subagentProgressFields }),
    v.strictObject({ ...runFields, ...subagentPlanProgressFields }),
    v.pipe(
      v.strictObject({ ...runFields, ...subagentDrawProgressFields }),
      rules((draw, report) => validateSubagentDrawProgress(draw, report)),
    ),
  ]),
);

/** What happens in a run, from one "run-start" to one "run-end". */
export const writingAgentEventSchema = v.pipe(
  eventByTypeSchema,
  rules((event, report) => {
    const { runId, projectId, workspaceType } = event;
    // True when exactly one of the two is null. With "longbook_1" and null it compares false with
    // true and reports; with two nulls it is silent, and the branch below is skipped as well.
    if ((projectId === null) !== (workspaceType === null)) {
      report(["projectId"], "Project/type nullability mismatch.");
    } else if (projectId !== null && workspaceType !== null) {
      // Reached only with both values present. "longbook_1" with "long" passes, "book_1" with
      // "long" is reported.
      if (!projectMatchesWorkspaceType(projectId, workspaceType)) {
        report(["projectId"], "Project/type mismatch.");
      }
    }
    // A run may start without a target. In a run outside any work `workspaceType` is null, which
    // equals no target's type, so a target there is always reported.
    if (event.type === "run-start" && event.activeTarget) {
      if (event.activeTarget.workspaceType !== workspaceType) {
        report(["activeTarget"], "Target/type mismatch.");
      }
    }
    if (event.type === "question") {
      const { question } = event;
      // All three have to agree, and null is compared like a value: a question that names a
      // project is refused in a run whose project is null, even if the run id fits.
      const ofThisRun =
        question.runId === runId &&
        question.projectId === projectId &&
        question.workspaceType === workspaceType;
      if (!ofThisRun) report(["question"], "Question/run mismatch.");
    }
  }),
);
/**
 * Derived from the schema, so a change to an event above reaches its type without a second edit.
 */
export type WritingAgentEvent = RecordOf<typeof writingAgentEventSchema>;

/**
 * Goes by the type alone: a run that failed also closes with "run-end", and its `status` tells the
 * outcome. A failed tool call or compaction is not an end, since the run may go on after it.
 */
export function isWritingAgentTerminalEvent(event: WritingAgentEvent): boolean {
  return event.type === "run-end";
}
