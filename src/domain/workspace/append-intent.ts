import * as v from "valibot";
import { conversationSchema } from "@/domain/conversation/conversation";
import { migrateStoredConversation } from "@/domain/conversation/migration";
import { trimmedTextSchema, workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules, SchemaValidationError } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema, workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import { workspaceMarkdownPathSchema } from "@/domain/core/workspace-paths";
import {
  documentMatchesWorkspaceType,
  projectMatchesWorkspaceType,
  workspaceTypeSchema,
} from "@/domain/core/workspace-records";

/**
 * The document and the conversation of a work after a reply was appended, written before either of
 * them. One that is found at the start is carried out then.
 */
export const workspaceAppendIntentSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    operationId: prefixedWorkspaceIdSchema("operation"),
    projectId: workspaceStableIdSchema,
    workspaceType: workspaceTypeSchema,
    documentId: workspaceStableIdSchema,
    documentPath: workspaceMarkdownPathSchema,
    messageId: trimmedTextSchema(1, 512),
    documentContent: v.string(),
    conversation: v.pipe(v.unknown(), v.transform(inCurrentVersion), conversationSchema),
    createdAt: workspaceTimestampSchema,
  }),
  rules(({ workspaceType, projectId, documentId, messageId, conversation }, report) => {
    if (!projectMatchesWorkspaceType(projectId, workspaceType)) {
      report(["projectId"], "Append project id must match its workspace type.");
    }
    if (!documentMatchesWorkspaceType(documentId, workspaceType)) {
      report(["documentId"], "Append document id must match its workspace type.");
    }
    const committed = conversation.messages.some(
      ({ id, role, status, appendedAt }) =>
        id === messageId &&
        role === "assistant" &&
        status === "complete" &&
        appendedAt !== undefined,
    );
    if (!committed) {
      report(["messageId"], "Append intent must reference a committed assistant message.");
    }
  }),
);
export type WorkspaceAppendIntent = RecordOf<typeof workspaceAppendIntentSchema>;

/** A value of no known version is left for the schema to refuse. */
function inCurrentVersion(stored: unknown): unknown {
  try {
    return migrateStoredConversation(stored);
  } catch (failure) {
    if (failure instanceof SchemaValidationError) return stored;
    throw failure;
  }
}
