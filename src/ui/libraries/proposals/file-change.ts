/*
 * Derives from a library proposal what the change summary and the card show: a file id, the texts
 * before and after, a tone and whether the user must act. The result is kept per proposal object,
 * so a changed proposal has to arrive as a new object to be seen.
 */
import { renamesEntry } from "@/domain/catalog/library/mutation";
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
  const { mutation, status, discardedAt } = proposal;
  const tone = discardedAt ? "muted" : TONES[status];
  // The danger tone covers conflict and error. An accepted proposal that was undone is muted and
  // not pending, so it needs no action.
  return {
    fileIds: [
      JSON.stringify(["library", mutation.domain, mutation.libraryId, entryPart(proposal)]),
    ],
    previews: [libraryPreview(proposal)],
    needsAction: tone === "danger" || status === "pending",
    tone,
  };
});

/** The text before and after a change, with the title above it when that changes too. */
export function libraryPreview({ mutation, baseContent }: LibraryProposal) {
  const { title, text } = mutation;
  // Just an edit can rename: a create has no earlier title, and an overview edit shows its text
  // alone.
  const baseTitle = mutation.operation === "edit" ? mutation.baseTitle : undefined;
  if (baseTitle === undefined || !renamesEntry(mutation))
    return { before: baseContent, after: text };
  const titled = (name: string, content: string) => `标题：${name}\n\n${content}`;
  return { before: titled(baseTitle, baseContent), after: titled(title, text) };
}

function entryPart({ id, mutation, createdEntryId }: LibraryProposal): string {
  // Once created, the entry has the same id here as in later edits, so its changes share one file
  // id. Before that, creationId or else the proposal's own id keeps two new entries apart.
  if (mutation.operation === "create") return createdEntryId ?? mutation.creationId ?? id;
  return mutation.operation === "edit" ? mutation.entryId : "overview";
}
