/*
 * Describes the stored session and refuses one whose parts belong to different works. The document
 * and the conversation may each be null, but if present they must name the current project.
 */
import * as v from "valibot";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import { workspaceDocumentSelectionSchema } from "@/domain/core/workspace-records";

/** What was open when the author last left: the work, its document, its conversation. */
export const workspaceSessionSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    currentProjectId: v.nullable(workspaceStableIdSchema),
    currentDocument: v.nullable(workspaceDocumentSelectionSchema),
    currentConversationProjectId: v.nullable(workspaceStableIdSchema),
    updatedAt: workspaceTimestampSchema,
  }),
  rules(({ currentProjectId, currentDocument, currentConversationProjectId }, report) => {
    // With no current project, currentProjectId is null and no document can match it, so a
    // document without an open work is reported too. Whether the project is registered is checked
    // with the whole workspace snapshot.
    if (currentDocument !== null && currentDocument.projectId !== currentProjectId) {
      report(["currentDocument"], "Selection project mismatch.");
    }
    if (
      currentConversationProjectId !== null &&
      currentConversationProjectId !== currentProjectId
    ) {
      report(["currentConversationProjectId"], "Conversation project mismatch.");
    }
  }),
);
export type WorkspaceSession = RecordOf<typeof workspaceSessionSchema>;
