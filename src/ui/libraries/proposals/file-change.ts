import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import type { FileChange } from "@/ui/messages/changes/approval";

const TONES = {
  pending: "info",
  accepted: "success",
  rejected: "muted",
  conflict: "danger",
  error: "danger",
} as const;

/** Memoized, since the summary keeps its line counts by the identity of each preview. */
export const libraryFileChange = memoizeWeakly((proposal: LibraryProposal): FileChange => {
  const { mutation, status, baseContent, discardedAt } = proposal;
  const tone = discardedAt ? "muted" : TONES[status];
  return {
    fileIds: [
      JSON.stringify(["library", mutation.domain, mutation.libraryId, entryPart(proposal)]),
    ],
    previews: [{ before: baseContent, after: mutation.text }],
    needsAction: tone === "danger" || status === "pending",
    tone,
  };
});

function entryPart({ id, mutation, createdEntryId }: LibraryProposal): string {
  if (mutation.operation === "create") return createdEntryId ?? mutation.creationId ?? id;
  return mutation.operation === "edit" ? mutation.entryId : "overview";
}
