import type { LibraryAgentSettings } from "@/domain/catalog/agent/settings";
import type { LibraryAgentWorkspaceSnapshot } from "@/domain/catalog/agent/snapshot";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import type { Conversation, ConversationSession } from "@/domain/conversation/conversation";
import type { ConversationRewrite } from "@/domain/conversation/rewrite";
import type { SessionPart } from "@/domain/conversation/sessions";
import { QuillmereError } from "@/domain/core/app-error";
import type { LibraryManagerSettings } from "@/domain/teams/manager-settings";
import type { LibraryManualChange } from "./manual-change";
import type { LibraryProposal } from "./proposal";
import type { LibraryAddress, LibrarySelection } from "./selection";

/** An entry or an overview, as an editor shows and saves it. */
export interface LibraryDocument {
  readonly selection: LibrarySelection;
  readonly title: string;
  readonly libraryTitle: string;
  readonly content: string;
  /** Of the content. */
  readonly revision: string;
  /** Of the library's manifest. */
  readonly projectRevision: number;
  readonly readOnly: boolean;
  /** Its file is missing, so that the content is empty, or holds what nobody types. */
  readonly isDamaged: boolean;
}

export interface LibraryWorkspace {
  readonly document: LibraryDocument;
  /** What a run of the library's agent is given. */
  readonly context: LibraryAgentWorkspaceSnapshot;
  readonly conversation: Conversation;
  /** The conversation is an empty stand-in, which can't be saved. */
  readonly isConversationUnreadable: boolean;
  readonly warnings: readonly string[];
  /** Those of the conversation's active session, oldest first. See `loadProposals` for others. */
  readonly proposals: readonly LibraryProposal[];
}

/** The libraries on the device, as the store and the agents reach them. */
export interface LibraryManagementRepository {
  catalog(): Promise<CatalogLibrarySnapshot>;
  /** With `repair`, a damaged conversation is set aside and an interrupted run is settled. */
  load(selection: LibrarySelection, repair?: boolean): Promise<LibraryWorkspace>;
  loadDocument(selection: LibrarySelection): Promise<LibraryDocument>;
  /**
   * The proposals made in one session, oldest first: of the library's own conversation, or of a
   * work's conversation that delegated to it.
   */
  loadProposals(library: LibraryAddress, sessionId: string): Promise<readonly LibraryProposal[]>;
  /** Fails with `StaleLibraryDocumentError` when the stored text has another revision. */
  saveDocument(
    selection: LibrarySelection,
    text: string,
    expectedRevision: string,
  ): Promise<LibraryDocument>;
  saveConversation(
    library: LibraryAddress,
    conversation: Conversation,
    rewrite?: ConversationRewrite,
  ): Promise<void>;
  /** An earlier session of its conversation; null when there is none. */
  readSession(
    library: LibraryAddress,
    sessionId: string,
    part: SessionPart,
  ): Promise<ConversationSession | null>;
  /** Keeps an unreadable conversation under another name. The next load begins a new one. */
  setConversationAside(library: LibraryAddress): Promise<void>;
  /** Gives the selection to show next; null when the library was deleted. */
  manage(
    selection: LibrarySelection,
    change: LibraryManualChange,
  ): Promise<LibrarySelection | null>;
  saveProposal(proposal: LibraryProposal): Promise<void>;
  /** Each decision gives the proposal as it is stored afterwards. A conflict is no failure. */
  applyProposal(library: LibraryAddress, proposalId: string): Promise<LibraryProposal>;
  rejectProposal(library: LibraryAddress, proposalId: string): Promise<LibraryProposal>;
  /** Undoes an accepted edit. */
  discardProposal(library: LibraryAddress, proposalId: string): Promise<LibraryProposal>;
  loadSettings(): Promise<LibraryAgentSettings>;
  saveSettings(settings: LibraryAgentSettings): Promise<LibraryAgentSettings>;
  loadManagerSettings(): Promise<LibraryManagerSettings>;
  saveManagerSettings(settings: LibraryManagerSettings): Promise<LibraryManagerSettings>;
}

/** The text was changed by someone else since it was loaded; saving it again would fail again. */
export class StaleLibraryDocumentError extends QuillmereError {
  constructor() {
    super("storage", "资料库内容已更新，没有覆盖你的修改，请重新打开后重试。");
  }
}
