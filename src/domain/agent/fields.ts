import {
  textSchema,
  trimmedTextSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";
import { workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import { workspaceTypeSchema } from "@/domain/core/workspace-records";

export const agentWorkspaceTypeSchema = workspaceTypeSchema;
export const agentProjectIdSchema = workspaceStableIdSchema;
export const agentTimestampSchema = workspaceTimestampSchema;
/** The text of a document, as long as one tool call reads or writes it. */
export const agentDocumentTextSchema = textSchema(0, 32 * 1024 * 1024);
/** Opaque ids of runs, tool calls and model turns. */
export const agentRuntimeIdentifierSchema = trimmedTextSchema(1, 512);
/** A stored result of `agentTargetLane`. */
export const targetLaneSchema = trimmedTextSchema(1, 512);
