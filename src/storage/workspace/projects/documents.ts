import type { Conversation, ConversationSession } from "@/domain/conversation/conversation";
import type { ConversationRewrite } from "@/domain/conversation/rewrite";
import type { SessionPart } from "@/domain/conversation/sessions";
import { DAMAGED_TEXT, hasDamagedBytes } from "@/domain/core/text/damaged-text";
import {
  projectMatchesWorkspaceType,
  WORKSPACE_TYPES,
  type WorkspaceDocumentSelection,
  type WorkspaceType,
} from "@/domain/core/workspace-records";
import { type RecoveryWarning, recoveryWarning } from "@/domain/workspace/recovery-warning";
import type { WorkspaceSession } from "@/domain/workspace/session";
import type { WorkspaceDocumentSnapshot } from "@/domain/workspace/snapshots";
import type { BookProjectRepository } from "@/storage/books/repository";
import type { ProjectConversationRepository } from "@/storage/conversations/repository";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { LongProjectRepository } from "@/storage/novels/repository";
import type { AgentStorageFacade } from "@/storage/proposals/facade";
import type { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";
import {
  type ActiveSelection,
  type SessionRepository,
  selectedSession,
} from "@/storage/workspace/session";

/** The result of selecting a document. The registries and trees are unchanged. */
export interface SelectedDocument {
  readonly session: WorkspaceSession;
  readonly active: ActiveSelection;
  readonly recoveryWarnings: readonly RecoveryWarning[];
}

export interface ProjectDocumentsOptions {
  readonly agent: Pick<AgentStorageFacade, "restoreReplies">;
  readonly books: BookProjectRepository;
  readonly conversations: ProjectConversationRepository;
  readonly locks: AgentTransactionLocks;
  readonly longProjects: LongProjectRepository;
  readonly queue: ProjectOperationQueue;
  readonly sessionQueueKey: string;
  readonly sessions: SessionRepository;
  now(): string;
}

/** Opens documents, and saves texts and conversations, each under its work's lock. */
export class ProjectDocumentCoordinator {
  constructor(private readonly options: ProjectDocumentsOptions) {}

  /** Works for a locked work too: its texts can be read, though not changed. */
  select(selection: WorkspaceDocumentSelection): Promise<SelectedDocument> {
    const { queue, sessionQueueKey, sessions, now } = this.options;
    return queue.enqueue(sessionQueueKey, async () => {
      const { active, warnings } = await queue.enqueue(selection.projectId, () =>
        this.load(selection),
      );
      const session = await sessions.save(selectedSession(selection, now()));
      return { session, active, recoveryWarnings: warnings.map(recoveryWarning) };
    });
  }

  /** Loads a document and its work's conversation, even when the work is locked. */
  async load(selection: WorkspaceDocumentSelection): Promise<{
    readonly active: ActiveSelection;
    readonly warnings: readonly string[];
  }> {
    const { workspaceType, projectId } = selection;
    const document = await this.read(selection);
    const { warnings, conversation, isUnreadable } = await this.options.conversations.open(
      workspaceType,
      projectId,
    );
    const damage = (await this.isDamaged(document)) ? [DAMAGED_TEXT] : [];
    return {
      active: { document, conversation, isConversationUnreadable: isUnreadable },
      warnings: [...warnings, ...damage],
    };
  }

  private async isDamaged({ selection, content }: WorkspaceDocumentSnapshot): Promise<boolean> {
    if (content === "") return this.worksOf(selection).isLostText(selection);
    return hasDamagedBytes(content);
  }

  read(selection: WorkspaceDocumentSelection): Promise<WorkspaceDocumentSnapshot> {
    return this.worksOf(selection).readDocument(selection);
  }

  /** Fails, with the reason for the author, when a text typed now could not be saved. */
  assertEditable(projectId: string): void {
    this.options.locks.assertEditable(projectId);
  }

  /** Fails, with the reason for the author, when a message sent now could not be saved. */
  assertTakesMessages(projectId: string): void {
    this.options.locks.assertChatMutable(projectId);
  }

  save(selection: WorkspaceDocumentSelection, content: string): Promise<void> {
    return this.options.locks.runExclusive(selection.projectId, () =>
      this.worksOf(selection).writeDocument(selection, content),
    );
  }

  hasPendingTimes(): boolean {
    return this.options.longProjects.novelsWithPendingTimes().length > 0;
  }

  /** Does most of the work of `refreshTimes` in slices, without holding any work's lock. */
  async prepareTimes(): Promise<void> {
    const { longProjects } = this.options;
    for (const projectId of longProjects.novelsWithPendingTimes()) {
      await longProjects.records.prepareWrite(projectId);
    }
  }

  /** Writes the times of saved documents into their novels' indexes, which a save leaves alone. */
  async refreshTimes(): Promise<void> {
    const { locks, longProjects } = this.options;
    const refreshed = longProjects
      .novelsWithPendingTimes()
      .map((projectId) =>
        locks.runExclusive(projectId, () => longProjects.refreshDocumentTimes(projectId)),
      );
    await Promise.allSettled(refreshed); // a time that lags behind does no harm
  }

  saveConversation(
    projectId: string,
    conversation: Conversation,
    rewrite?: ConversationRewrite,
  ): Promise<void> {
    return this.options.queue.enqueue(projectId, async () => {
      this.options.locks.assertChatMutable(projectId);
      const workspaceType = await this.workspaceTypeFor(projectId);
      await this.options.conversations.save(workspaceType, projectId, conversation, rewrite);
    });
  }

  /** Of the open work's conversation. Null when there is no such session. */
  readSession(
    { workspaceType, projectId }: WorkspaceDocumentSelection,
    sessionId: string,
    part: SessionPart,
  ): Promise<ConversationSession | null> {
    const { queue, conversations } = this.options;
    return queue.enqueue(projectId, () =>
      conversations.readSession(workspaceType, projectId, sessionId, part),
    );
  }

  /** `beforeMoving` runs first when not only the open session is damaged, and all of them go. */
  async setConversationAside(
    { workspaceType, projectId }: WorkspaceDocumentSelection,
    beforeMoving: () => Promise<void>,
  ): Promise<void> {
    const { agent, conversations, locks } = this.options;
    const isLost = await locks.runExclusive(projectId, () =>
      conversations.setAside(workspaceType, projectId, { beforeMoving }),
    );
    if (isLost) await agent.restoreReplies(workspaceType, projectId, isLost);
  }

  /** The conversation as it is stored. Unlike a load, it leaves a streaming reply alone. */
  readConversation({
    workspaceType,
    projectId,
  }: WorkspaceDocumentSelection): Promise<Conversation> {
    const { queue, conversations } = this.options;
    return queue.enqueue(
      projectId,
      async () => (await conversations.readCurrent(workspaceType, projectId)).conversation,
    );
  }

  async currentSelection(): Promise<WorkspaceDocumentSelection | null> {
    return (await this.options.sessions.load()).session.currentDocument;
  }

  /** Also checks that the work exists, so that no conversation is saved into a deleted one. */
  private async workspaceTypeFor(projectId: string): Promise<WorkspaceType> {
    const { books, longProjects } = this.options;
    const type = WORKSPACE_TYPES.find((kind) => projectMatchesWorkspaceType(projectId, kind));
    if (type === undefined) throw new Error("Invalid workspace project id.");
    const { id } = await (type === "long"
      ? longProjects.loadManifest(projectId)
      : books.loadManifest(type, projectId));
    if (id !== projectId) throw new Error("Workspace manifest id mismatch.");
    return type;
  }

  private worksOf({ workspaceType }: WorkspaceDocumentSelection) {
    return workspaceType === "long" ? this.options.longProjects : this.options.books;
  }
}
