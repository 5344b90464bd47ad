/*
 * Library text, conversations and proposals are read and changed through one repository here.
 * Calls aimed at a library go through `files.run`, whose callback receives the opened library, and
 * then pass to the conversation repository or the proposal and change helpers; the agent and
 * manager settings take no such route. Editing text is a loop: a read returns a content revision,
 * and a save hands it back so that a text changed in between is noticed. The set of unconfirmed
 * saves is the only state this class itself changes between calls.
 */
import type { LibraryAgentSettings } from "@/domain/catalog/agent/settings";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import {
  type LibraryDocument,
  type LibraryManagementRepository,
  type LibraryWorkspace,
  StaleLibraryDocumentError,
} from "@/domain/catalog/library/management";
import type { LibraryManualChange } from "@/domain/catalog/library/manual-change";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import {
  type LibraryAddress,
  type LibrarySelection,
  libraryDocumentId,
} from "@/domain/catalog/library/selection";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import type { Conversation, ConversationSession } from "@/domain/conversation/conversation";
import type { ConversationRewrite } from "@/domain/conversation/rewrite";
import type { SessionPart } from "@/domain/conversation/sessions";
import { QuillmereError } from "@/domain/core/app-error";
import { hasDamagedBytes } from "@/domain/core/text/damaged-text";
import { withRestoredSessions } from "@/domain/proposals/message-references";
import type { LibraryManagerSettings } from "@/domain/teams/manager-settings";
import type { ConversationRepository } from "@/storage/conversations/repository";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { PROJECT_CONVERSATION_FILE } from "@/storage/files/layout/project-paths";
import { isBuiltinLibrary } from "@/storage/libraries/manifest";
import {
  type LibraryAgentSettingsOptions,
  loadLibraryAgentSettings,
  saveLibraryAgentSettings,
} from "./agent-settings";
import { planTextChange } from "./changes";
import { buildLibraryContext } from "./context";
import { type LibraryFileAccess, type OpenLibrary, selectedEntry } from "./file-access";
import { applyLibraryManualChange } from "./manual-changes";
import { LibraryProposalFiles } from "./proposal-files";
import { LibraryProposalStorage } from "./proposals";

/**
 * Compared with `text.length`, so it counts UTF-16 code units and not bytes. A text of exactly
 * this length is still accepted.
 */
const DOCUMENT_MAX_LENGTH = 33_554_432;
/**
 * Titles for the library's own overview text, which has no entry to take a title from. The
 * selection's domain picks one.
 */
const OVERVIEW_TITLES = { material: "库介绍", skill: "库说明" } as const;

export interface LibraryManagementOptions extends LibraryAgentSettingsOptions {
  readonly libraryFiles: LibraryFileAccess;
  readonly conversations: ConversationRepository;
  /** The settings of the library managers are stored with the agent teams. */
  readonly agentTeams: {
    load(): Promise<{ readonly builtinSubagents: LibraryManagerSettings }>;
    saveBuiltins(settings: LibraryManagerSettings): Promise<LibraryManagerSettings>;
  };
  catalog(): Promise<CatalogLibrarySnapshot>;
}

/** The documents, conversations and proposals of libraries, and the settings of their agents. */
export class CatalogLibraryManagementRepository implements LibraryManagementRepository {
  private readonly files: LibraryFileAccess;
  private readonly proposals: LibraryProposalFiles;
  private readonly decisions: LibraryProposalStorage;
  /**
   * Saves that were reported as failed, as document, expected revision and new revision. One may
   * still have been completed by a replay, and the editor's next save must not take its own text
   * for someone else's.
   */
  private readonly unconfirmedSaves = new Set<string>();

  constructor(private readonly options: LibraryManagementOptions) {
    this.files = options.libraryFiles;
    this.proposals = new LibraryProposalFiles(options);
    // Decisions work on the same `LibraryProposalFiles` instance that lists and saves proposals.
    this.decisions = new LibraryProposalStorage(this.files, this.proposals);
  }

  catalog(): Promise<CatalogLibrarySnapshot> {
    return this.options.catalog();
  }

  /**
   * An unreadable conversation comes back as a flag next to the document and its context, so the
   * caller still gets a workspace. `repair` goes only to opening the conversation.
   */
  load(selection: LibrarySelection, repair = false): Promise<LibraryWorkspace> {
    return this.files.run(selection, async (library) => {
      const document = await this.readDocument(library, selection);
      const context = await buildLibraryContext(this.files, library, selection);
      const path = conversationPath(library);
      const opened = await this.options.conversations.open(path, repair);
      const { conversation, isUnreadable: isConversationUnreadable, warnings } = opened;
      // Needs the opened conversation, because its active session decides which proposals are
      // listed.
      const proposals = await this.proposals.list(library, conversation.activeSessionId);
      return { document, context, conversation, isConversationUnreadable, warnings, proposals };
    });
  }

  loadDocument(selection: LibrarySelection): Promise<LibraryDocument> {
    return this.files.run(selection, (library) => this.readDocument(library, selection));
  }

  loadProposals(address: LibraryAddress, sessionId: string): Promise<readonly LibraryProposal[]> {
    return this.files.run(address, (library) => this.proposals.list(library, sessionId));
  }

  saveDocument(
    selection: LibrarySelection,
    text: string,
    expectedRevision: string,
  ): Promise<LibraryDocument> {
    // Names one save attempt. Say a save from revision A to B throws during the commit, but B did
    // reach the disk. The next save still expects A and finds B stored; the key "document A B" is
    // known, so it goes ahead. Had someone else stored D, no key would match and the save would be
    // refused as stale.
    const saveKey = (to: string) => `${libraryDocumentId(selection)} ${expectedRevision} ${to}`;
    return this.files.run(selection, async (library) => {
      this.files.assertMutable(library);
      const stored = await this.readDocument(library, selection);
      // Comes before the revision check, so repeating a save whose text is already stored succeeds
      // even with an outdated expected revision, and writes nothing.
      if (stored.content === text) return stored;
      const isOwnText = this.unconfirmedSaves.has(saveKey(stored.revision));
      if (stored.revision !== expectedRevision && !isOwnText) throw new StaleLibraryDocumentError();
      if (text.length > DOCUMENT_MAX_LENGTH) {
        throw new QuillmereError("storage", "资料库正文超过安全大小限制。");
      }
      const entry = selectedEntry(library, selection.entryId);
      const change = planTextChange(library, entry, { text }, this.files.options.now());
      // Made by the same function as the revision in `readDocument`, from the text alone, so
      // reading this same text back yields the same revision.
      const revision = createShortWorkspaceContentRevision(text);
      // Without an entry the library's overview is being saved, and there is no entry file to
      // restore.
      if (entry) await this.files.restoreLostFile(library, entry);
      // Must be recorded before the commit: if that throws, the lines after it don't run and the
      // key stays behind for the editor's next attempt. Only a commit that succeeds reaches the
      // clearing.
      this.unconfirmedSaves.add(saveKey(revision));
      await this.files.commit(library, change);
      this.unconfirmedSaves.clear();
      const isDamaged = hasDamagedBytes(text);
      const projectRevision = change.manifest.revision;
      // Title, library title and read-only state are carried over from the read before the commit;
      // only what the new text and manifest determine is replaced.
      return { ...stored, content: text, revision, projectRevision, isDamaged };
    });
  }

  async saveConversation(
    address: LibraryAddress,
    conversation: Conversation,
    rewrite?: ConversationRewrite,
  ): Promise<void> {
    await this.files.run(address, (library) =>
      this.options.conversations.save(conversationPath(library), conversation, rewrite),
    );
  }

  readSession(
    address: LibraryAddress,
    sessionId: string,
    part: SessionPart,
  ): Promise<ConversationSession | null> {
    return this.files.run(address, (library) =>
      this.options.conversations.readSession(conversationPath(library), sessionId, part),
    );
  }

  /**
   * Moves the conversation away, then gives proposals that would be left without a session a place
   * in the conversation that is opened next. It stops early if nothing was set aside or if the
   * file still can't be read.
   */
  async setConversationAside(address: LibraryAddress): Promise<void> {
    const { conversations } = this.options;
    await this.files.run(address, async (library) => {
      const path = conversationPath(library);
      if (!(await conversations.setAside(path, { sessionId: "same" }))) return;
      const { conversation, isUnreadable } = await conversations.open(path);
      if (isUnreadable) return;
      const { activeSessionId, history } = conversation;
      const proposals = await this.proposals.listAll(library);
      // With an empty history every proposal counts as lost. Otherwise only those of the active
      // session do: with active session s3 and a filled history, a proposal of s3 is kept for
      // restoring and one of s1 is left out.
      const isLost = ({ sessionId }: LibraryProposal) =>
        history.length === 0 || sessionId === activeSessionId;
      const restored = withRestoredSessions(conversation, proposals.filter(isLost));
      // Compares references, so nothing is saved when `withRestoredSessions` returns the very
      // conversation it was given.
      if (restored !== conversation) await conversations.save(path, restored);
    });
  }

  manage(selection: LibrarySelection, change: LibraryManualChange) {
    return this.files.run(selection, (library) =>
      applyLibraryManualChange(this.files, library, selection, change),
    );
  }

  /**
   * No separate address is needed, since the proposal's own mutation says which library to open.
   */
  async saveProposal(proposal: LibraryProposal): Promise<void> {
    await this.files.run(proposal.mutation, (library) => this.proposals.save(library, proposal));
  }

  applyProposal(address: LibraryAddress, proposalId: string): Promise<LibraryProposal> {
    return this.files.run(address, (library) => this.decisions.apply(library, proposalId));
  }

  rejectProposal(address: LibraryAddress, proposalId: string): Promise<LibraryProposal> {
    return this.files.run(address, (library) => this.decisions.reject(library, proposalId));
  }

  discardProposal(address: LibraryAddress, proposalId: string): Promise<LibraryProposal> {
    return this.files.run(address, (library) => this.decisions.discard(library, proposalId));
  }

  loadSettings(): Promise<LibraryAgentSettings> {
    return loadLibraryAgentSettings(this.options);
  }

  saveSettings(settings: LibraryAgentSettings): Promise<LibraryAgentSettings> {
    return saveLibraryAgentSettings(this.options, settings);
  }

  /**
   * The manager settings are one part of what the agent teams load; saving passes only that part
   * back through `saveBuiltins`.
   */
  async loadManagerSettings(): Promise<LibraryManagerSettings> {
    return (await this.options.agentTeams.load()).builtinSubagents;
  }

  saveManagerSettings(settings: LibraryManagerSettings): Promise<LibraryManagerSettings> {
    return this.options.agentTeams.saveBuiltins(settings);
  }

  /**
   * A null entry stands for the library's overview. `revision` depends on the content alone, while
   * `projectRevision` is the counter of the whole manifest, so it also moves when something else
   * in the library changes.
   */
  private async readDocument(
    library: OpenLibrary,
    selection: LibrarySelection,
  ): Promise<LibraryDocument> {
    const { manifest } = library;
    const entry = selectedEntry(library, selection.entryId);
    // A failed read becomes a storage error naming the entry, with the original failure kept as
    // its cause.
    const content = await this.files.content(library, entry).catch((cause) => {
      const message = `条目“${entry?.title}”的正文暂时无法读取，其他条目不受影响。`;
      throw new QuillmereError("storage", message, { cause });
    });
    // An empty text may be genuine or stem from a lost file, so only an entry with empty content
    // is looked up. A lost one is then reported as damaged instead of passing for an empty text.
    const isLost = entry !== null && content === "" && (await this.files.isLost(library, entry));
    return {
      selection,
      title: entry?.title ?? OVERVIEW_TITLES[selection.domain],
      libraryTitle: manifest.title,
      content,
      revision: createShortWorkspaceContentRevision(content),
      projectRevision: manifest.revision,
      readOnly: isBuiltinLibrary(manifest) || this.files.options.syncBlock.blocks(library.root),
      isDamaged: isLost || hasDamagedBytes(content),
    };
  }
}

/**
 * Depends on the library's root only, so the entries of one library share a single conversation.
 */
function conversationPath({ root }: OpenLibrary): string {
  return joinWorkspacePath(root, PROJECT_CONVERSATION_FILE);
}
