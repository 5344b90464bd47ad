/*
 * Defines what a chat message stores about the course of its run: the events, and the steps that
 * order the parts of the reply. Both are unions told apart by their type, and the objects written
 * out here are strict, so a new field must be added to the schema before a message that has it can
 * be saved. Thinking and response steps hold their text themselves. Tool and compaction steps hold
 * just an id, which leads to the tool events or to the message's compaction records.
 */
import * as v from "valibot";
import { nonEmptyTextSchema, textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { byTag } from "@/domain/core/tagged";
import {
  agentRetryFields,
  MAX_AGENT_TEXT_EVENT_LENGTH,
  subagentDrawProgressFields,
  subagentPlanProgressFields,
  subagentProgressFields,
  validateSubagentDrawProgress,
  WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH,
  WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH,
} from "./subagents";

/**
 * A step's own id has this limit too, so a prefix takes up part of it: "compaction:" has 11
 * characters, which leaves 501 for the id of the compaction.
 */
const runtimeIdSchema = textSchema(1, 512);
/**
 * May be empty, as the message of a run that ended without one is.
 */
const summarySchema = textSchema(0, 2000);

const eventFields = { sequence: wholeNumberSchema(0), occurredAt: nonEmptyTextSchema };
/**
 * The start and the end of a call are separate events; the shared toolCallId is what joins them.
 */
const toolCallFields = { toolCallId: runtimeIdSchema, toolName: textSchema(1, 120) };

/** One event of a run, as its chat message keeps it for the process view. */
export const agentProcessEventSchema = byTag(
  v.variant("type", [
    v.strictObject({ ...eventFields, type: v.literal("run-start") }),
    v.strictObject({
      ...eventFields,
      type: v.literal("thinking-delta"),
      delta: textSchema(0, MAX_AGENT_TEXT_EVENT_LENGTH),
    }),
    v.strictObject({
      ...eventFields,
      type: v.literal("tool-start"),
      ...toolCallFields,
      inputSummary: textSchema(0, WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH),
    }),
    v.strictObject({
      ...eventFields,
      type: v.literal("tool-end"),
      ...toolCallFields,
      status: v.picklist(["succeeded", "failed", "cancelled"]),
      resultSummary: textSchema(0, WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH),
    }),
    v.strictObject({ ...eventFields, type: v.literal("proposal-staged"), summary: summarySchema }),
    v.strictObject({ ...eventFields, type: v.literal("question"), summary: summarySchema }),
    v.strictObject({ ...eventFields, type: v.literal("retry-scheduled"), ...agentRetryFields }),
    v.strictObject({ ...eventFields, ...subagentProgressFields }),
    v.strictObject({ ...eventFields, ...subagentPlanProgressFields }),
    v.pipe(
      v.strictObject({ ...eventFields, ...subagentDrawProgressFields }),
      rules((draw, report) => validateSubagentDrawProgress(draw, report)),
    ),
    v.strictObject({
      ...eventFields,
      type: v.literal("run-end"),
      status: v.picklist(["completed", "cancelled", "failed"]),
      message: summarySchema,
    }),
  ]),
);
/**
 * Derived from the schema, so the type and the check on saving cannot drift apart.
 */
export type AgentProcessEvent = RecordOf<typeof agentProcessEventSchema>;

/** One part of a reply, in the order in which the author sees them. */
export const processingStepSchema = byTag(
  v.variant("type", [
    stepSchema("thinking", { content: v.string() }),
    stepSchema("response", { content: v.string() }),
    stepSchema("tool", { toolCallId: runtimeIdSchema }),
    stepSchema("compaction", { compactionId: runtimeIdSchema }),
  ]),
);
export type ProcessingStep = RecordOf<typeof processingStepSchema>;

/**
 * The const type parameter keeps the literal, such as "tool", so that the union can be narrowed by
 * type.
 */
function stepSchema<const Type extends string, Shown extends v.ObjectEntries>(
  type: Type,
  shown: Shown,
) {
  // Being strict, a step cannot carry the field of another kind: a tool step with content is
  // refused.
  return v.strictObject({
    id: runtimeIdSchema,
    type: v.literal(type),
    ...shown,
    createdAt: nonEmptyTextSchema,
  });
}
