import * as v from "valibot";
import { LIBRARY_AGENT_ENTRY_MAX_CHARACTERS } from "@/domain/catalog/agent/limits";
import { catalogInteropIdSchema } from "@/domain/catalog/ids";
import { catalogTimestampSchema } from "@/domain/catalog/kinds";
import { textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import type { RecordOf } from "@/domain/core/schema";
import { libraryMutationSchema } from "./mutation";

const idSchema = textSchema(1, 512);

/** A mutation before or after the author's decision. */
export const libraryProposalSchema = v.strictObject({
  schemaVersion: v.literal(1),
  id: idSchema,
  runId: idSchema,
  sessionId: idSchema,
  assistantMessageId: idSchema,
  toolCallIds: v.pipe(
    v.array(idSchema),
    v.minLength(1),
    v.maxLength(1024),
    v.check((ids) => areDistinct(ids), "Tool call ids must be unique."),
  ),
  mutation: libraryMutationSchema,
  /** The stored text on which the mutation rests; an undo restores it. */
  baseContent: textSchema(0, LIBRARY_AGENT_ENTRY_MAX_CHARACTERS),
  status: v.picklist(["pending", "accepted", "rejected", "conflict", "error"]),
  statusMessage: textSchema(0, 2000),
  approvalMode: v.picklist(["request-approval", "auto-approve"]),
  createdEntryId: v.exactOptional(catalogInteropIdSchema),
  undoSnapshot: v.exactOptional(
    v.strictObject({
      beforeTitle: textSchema(0, 256),
      appliedProjectRevision: wholeNumberSchema(0),
    }),
  ),
  /** When it was undone; its status stays "accepted". */
  discardedAt: v.exactOptional(catalogTimestampSchema),
  createdAt: catalogTimestampSchema,
  updatedAt: catalogTimestampSchema,
});
export type LibraryProposal = RecordOf<typeof libraryProposalSchema>;
export type LibraryWriteApprovalMode = LibraryProposal["approvalMode"];

/** Accepted and rejected are final; every other proposal may still be decided. */
export function isSettledLibraryProposal({ status }: Pick<LibraryProposal, "status">): boolean {
  return status === "accepted" || status === "rejected";
}

/** The mode of a run's proposals, from the run's approval setting. */
export function libraryWriteApprovalMode(runSettings: {
  readonly approvalMode: string;
}): LibraryWriteApprovalMode {
  return runSettings.approvalMode === "auto" ? "auto-approve" : "request-approval";
}
