import * as v from "valibot";
import { catalogInteropIdSchema } from "@/domain/catalog/ids";
import { catalogDomainSchema } from "@/domain/catalog/kinds";
import { appErrorSchema } from "@/domain/core/app-error";
import { nonEmptyTextSchema, textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { memoizedSchema } from "@/domain/core/schema-fast-path";
import { workspaceTypeSchema } from "@/domain/core/workspace-records";
import { promptAttachmentsSchema } from "./attachments/attachments";
import { chatContextCompactionsSchema } from "./compaction/context-compaction";
import { agentProcessEventSchema, processingStepSchema } from "./replies/process-record";
import { conversationSyncRemoteSchema } from "./sync-remote";

/** A message with more can't be saved, so code that adds proposals must stop here. */
export const MAX_PROPOSALS_PER_MESSAGE = 1024;

/** Drops those beyond the limit. Each proposal records its message's id, so none is orphaned. */
export function capProposals<T>(proposals: Iterable<T>): readonly T[] {
  return [...proposals].slice(0, MAX_PROPOSALS_PER_MESSAGE);
}

export const libraryProposalReferenceSchema = v.strictObject({
  id: textSchema(1, 512),
  domain: catalogDomainSchema,
  libraryId: catalogInteropIdSchema,
});
export type LibraryProposalReference = RecordOf<typeof libraryProposalReferenceSchema>;

/** The work and document that a run was about. */
const agentMessageTargetSchema = v.strictObject({
  projectId: nonEmptyTextSchema,
  workspaceType: workspaceTypeSchema,
  documentId: nonEmptyTextSchema,
});
export type AgentMessageTarget = RecordOf<typeof agentMessageTargetSchema>;

/** A message as it was before agents left a record of their work. */
export const legacyChatMessageSchema = v.strictObject({
  id: nonEmptyTextSchema,
  // The prompt and the reply of one run share it.
  runId: v.exactOptional(nonEmptyTextSchema),
  role: v.picklist(["user", "assistant"]),
  content: v.string(),
  status: v.picklist(["streaming", "complete", "cancelled", "error"]),
  createdAt: nonEmptyTextSchema,
  // When the reply was appended to the document.
  appendedAt: v.exactOptional(nonEmptyTextSchema),
  modelConfigId: v.exactOptional(nonEmptyTextSchema),
  error: v.exactOptional(appErrorSchema),
});

/**
 * One chat message. Validation is memoized, since a message holds thousands of events and its
 * conversation is saved every few seconds.
 */
export const chatMessageSchema = memoizedSchema(
  v.strictObject({
    ...legacyChatMessageSchema.entries,
    attachments: v.exactOptional(promptAttachmentsSchema),
    proposalIds: v.exactOptional(
      v.pipe(v.array(nonEmptyTextSchema), v.maxLength(MAX_PROPOSALS_PER_MESSAGE)),
      [],
    ),
    libraryProposalRefs: v.exactOptional(
      v.pipe(v.array(libraryProposalReferenceSchema), v.maxLength(MAX_PROPOSALS_PER_MESSAGE)),
    ),
    agentEvents: v.exactOptional(v.array(agentProcessEventSchema)),
    processingSteps: v.exactOptional(v.array(processingStepSchema)),
    generationTarget: v.exactOptional(agentMessageTargetSchema),
    remote: v.exactOptional(conversationSyncRemoteSchema),
    contextCompactions: v.exactOptional(chatContextCompactionsSchema),
    contextTokens: v.exactOptional(wholeNumberSchema(0)),
  }),
);
export type ChatMessage = RecordOf<typeof chatMessageSchema>;
