/*
 * Defines what a tool call gives back: text for the model, and details for the program. The
 * details are a union told apart by `kind`, which selects the one strict shape that is then
 * checked. A field of another kind is therefore refused and not ignored.
 */
import * as v from "valibot";
import { agentDocumentTextSchema, targetLaneSchema } from "@/domain/agent/fields";
import { contentRevisionSchema } from "@/domain/agent/revisions";
import { writingAgentTargetSchema } from "@/domain/agent/targets";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";

/**
 * Named like the key so that each shape can take it in shorthand. Any version but 1 is refused.
 */
const schemaVersion = v.literal(1);
/**
 * The list may be empty, but an entry in it may not.
 */
const diagnosticsSchema = v.pipe(v.array(trimmedTextSchema(1, 2000)), v.maxLength(1000));

/** The structured outcome of a tool call, which the model does not see. */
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
    targetLane: targetLaneSchema,
  }),
  v.strictObject({
    schemaVersion,
    kind: v.literal("question"),
    questionId: prefixedWorkspaceIdSchema("question"),
    outcome: v.picklist(["answered", "cancelled"]),
  }),
  v.strictObject({ schemaVersion, kind: v.literal("none") }),
]);
/**
 * Comparing `kind` narrows this type, so proposalId, for example, is reachable only after checking
 * for "proposal".
 */
export type AgentToolResultDetails = RecordOf<typeof agentToolResultDetailsSchema>;

/**
 * Both parts are required: a call with nothing to report still carries details of kind "none".
 */
export const writingAgentToolResultSchema = v.strictObject({
  // What the model reads.
  content: agentDocumentTextSchema,
  details: agentToolResultDetailsSchema,
});
export type WritingAgentToolResult = RecordOf<typeof writingAgentToolResultSchema>;
