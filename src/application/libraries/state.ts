import type { SaveState } from "@/application/workspace/view-state";
import type { LibraryAgentSettings } from "@/domain/catalog/agent/settings";
import type { LibraryWorkspace } from "@/domain/catalog/library/management";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import type { AppError } from "@/domain/core/app-error";
import type { LibraryManagerSettings } from "@/domain/teams/manager-settings";

/** The open library. While there is one, its pages take the place of the work's. */
export interface OpenLibraryState {
  readonly libraryWorkspace: LibraryWorkspace | null;
  /** The text in the editor; the workspace's document holds the stored one. */
  readonly libraryDraft: string;
  readonly librarySaveState: SaveState;
  readonly libraryConversationSaveState: SaveState;
  readonly libraryConversationSaveError: AppError | null;
}

export interface LibraryState extends OpenLibraryState {
  /** Equals `activeRunId` during a run of the library's own agent. */
  readonly libraryRunId: string | null;
  readonly librarySettings: LibraryAgentSettings | null;
  readonly libraryManagerSettings: LibraryManagerSettings | null;
  /** By id: the library proposals that replies of the work's conversation refer to. */
  readonly delegatedLibraryProposals: Readonly<Record<string, LibraryProposal>>;
  readonly delegatedLibraryLoadingIds: readonly string[];
}

export const NO_OPEN_LIBRARY: OpenLibraryState = {
  libraryWorkspace: null,
  libraryDraft: "",
  librarySaveState: "saved",
  libraryConversationSaveState: "saved",
  libraryConversationSaveError: null,
};

export const EMPTY_LIBRARY_STATE: LibraryState = {
  ...NO_OPEN_LIBRARY,
  libraryRunId: null,
  librarySettings: null,
  libraryManagerSettings: null,
  delegatedLibraryProposals: {},
  delegatedLibraryLoadingIds: [],
};

export function openLibrarySelection(state: OpenLibraryState): LibrarySelection | null {
  return state.libraryWorkspace?.document.selection ?? null;
}

export function isLibraryOpen(state: OpenLibraryState): boolean {
  return state.libraryWorkspace !== null;
}

/** A provider may repeat an id, so a proposal counts only for the reply that made it. */
export function delegatedProposalOf(
  proposals: LibraryState["delegatedLibraryProposals"],
  message: { readonly id: string; readonly runId?: string | undefined },
  proposalId: string,
): LibraryProposal | undefined {
  const proposal = proposals[proposalId];
  const belongs = proposal?.assistantMessageId === message.id && proposal.runId === message.runId;
  return belongs ? proposal : undefined;
}
