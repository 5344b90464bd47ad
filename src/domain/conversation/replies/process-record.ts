import * as v from "valibot";
import { nonEmptyTextSchema, textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { byTag } from "@/domain/core/schema-fast-path";
import {
  agentRetryFields,
  deltaSchema,
  eventSummarySchema,
  inputSummarySchema,
  resultSummarySchema,
  runEndFields,
  runtimeIdSchema,
  toolStatusSchema,
} from "./event-fields";
import {
  subagentDrawProgressFields,
  subagentPlanProgressFields,
  subagentProgressFields,
  validateSubagentDrawProgress,
} from "./subagent-events";

const eventFields = { sequence: wholeNumberSchema(0), occurredAt: nonEmptyTextSchema };
const toolCallFields = { toolCallId: runtimeIdSchema, toolName: textSchema(1, 120) };

/** One event of a run, as its chat message keeps it for the process view. */
export const agentProcessEventSchema = byTag(
  v.variant("type", [
    v.strictObject({ ...eventFields, type: v.literal("run-start") }),
    v.strictObject({ ...eventFields, type: v.literal("thinking-delta"), delta: deltaSchema }),
    v.strictObject({
      ...eventFields,
      type: v.literal("tool-start"),
      ...toolCallFields,
      inputSummary: inputSummarySchema,
    }),
    v.strictObject({
      ...eventFields,
      type: v.literal("tool-end"),
      ...toolCallFields,
      status: toolStatusSchema,
      resultSummary: resultSummarySchema,
    }),
    v.strictObject({
      ...eventFields,
      type: v.literal("proposal-staged"),
      summary: eventSummarySchema,
    }),
    v.strictObject({ ...eventFields, type: v.literal("question"), summary: eventSummarySchema }),
    v.strictObject({ ...eventFields, type: v.literal("retry-scheduled"), ...agentRetryFields }),
    v.strictObject({ ...eventFields, ...subagentProgressFields }),
    v.strictObject({ ...eventFields, ...subagentPlanProgressFields }),
    v.pipe(
      v.strictObject({ ...eventFields, ...subagentDrawProgressFields }),
      rules((draw, report) => validateSubagentDrawProgress(draw, report)),
    ),
    v.strictObject({ ...eventFields, type: v.literal("run-end"), ...runEndFields }),
  ]),
);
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

function stepSchema<const Type extends string, Shown extends v.ObjectEntries>(
  type: Type,
  shown: Shown,
) {
  return v.strictObject({
    id: runtimeIdSchema,
    type: v.literal(type),
    ...shown,
    createdAt: nonEmptyTextSchema,
  });
}
