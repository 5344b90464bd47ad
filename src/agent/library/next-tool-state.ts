import type { LibraryAgentWorkspaceSnapshot } from "@/domain/catalog/agent/snapshot";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import {
  type EarlierToolState,
  type LibraryToolOverview,
  type LibraryToolState,
  mutableOverview,
  reconcileLibraryToolState,
} from "./tools/state";

/** The latest proposal for each document, by the id under which the tools know the document. */
type LatestProposals = ReadonlyMap<string | undefined, LibraryProposal>;

/**
 * What a delegated task starts from: the library with the changes for which a proposal still
 * stands. One that was rejected, undone, in conflict or never staged must not come back as the
 * library's text. `proposals` are those of the writing run, oldest first.
 */
export function nextToolState(
  workspace: LibraryAgentWorkspaceSnapshot,
  earlier: EarlierToolState | undefined,
  proposals: readonly LibraryProposal[],
): LibraryToolState {
  const latest = new Map(
    proposals.map((proposal) => [changedDocumentId(proposal.mutation), proposal]),
  );
  const changes = earlier && changesToReconcile(earlier, latest, workspace);
  const state = reconcileLibraryToolState(workspace, changes);
  for (const entry of state.entries) {
    const title = takePendingText(entry, latest.get(entry.documentId));
    if (title) entry.title = title;
  }
  takePendingText(state.overview, latest.get(state.overview.documentId));
  return state;
}

export function changedDocumentId(mutation: LibraryMutation): string | undefined {
  return mutation.operation === "create" ? mutation.creationId : mutation.documentId;
}

function changesToReconcile(
  { workspace, state }: EarlierToolState,
  latest: LatestProposals,
  fresh: LibraryAgentWorkspaceSnapshot,
): EarlierToolState {
  const storedTexts = new Map(fresh.entries.map((entry) => [entry.documentId, entry.content]));
  storedTexts.set(fresh.overviewDocumentId, fresh.overview);

  function isCarried({ documentId, content }: LibraryToolOverview): boolean {
    const proposal = latest.get(documentId);
    // A pending edit that still fits is left to `takePendingText`. Its base is newer than the
    // earlier snapshot when the author has accepted an edit before it, and that is no conflict.
    if (proposal?.status === "pending") return proposal.baseContent !== storedTexts.get(documentId);
    if (proposal?.status !== "accepted") return false;
    // Once accepted, a created entry is in the library under its real id.
    const { mutation, discardedAt } = proposal;
    return mutation.operation !== "create" && !discardedAt && mutation.text === content;
  }
  const overview = isCarried(state.overview) ? state.overview : mutableOverview(workspace);
  return { workspace, state: { ...state, entries: state.entries.filter(isCarried), overview } };
}

/**
 * The next change is folded into a pending proposal, so it must start from that proposal's text,
 * which the earlier task may have gone beyond without staging it. Gives the proposal's title.
 */
function takePendingText(
  document: LibraryToolOverview,
  proposal: LibraryProposal | undefined,
): string | undefined {
  if (proposal?.status !== "pending") return undefined;
  const { text, title } = proposal.mutation;
  document.content = text;
  document.revision = createShortWorkspaceContentRevision(text);
  return title;
}
