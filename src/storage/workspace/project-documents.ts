/*
 * Opens documents, saves texts and conversations, and brings novels' times up to date. Changes to
 * a work are queued under its project id and first check that it is not locked by an unrecovered
 * transaction. Selecting a document also holds the session queue, so that the stored selection
 * changes after the document and conversation have loaded. Text saves restart a timer, which later
 * refreshes the times of novels that lag behind.
 */
import type { Conversation } from "@/domain/conversation/conversation";
import type { ConversationRewrite } from "@/domain/conversation/rewrite";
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
import { assertProjectMutable, type ProjectLocks } from "./project-locks";
import {
  type ActiveSelection,
  type SessionRepository,
  selectedSession,
  WorkUnavailableError,
} from "./session";

/** What is open after another document was selected. The works themselves stay as they were. */
export interface SelectedDocument {
  readonly session: WorkspaceSession;
  readonly active: ActiveSelection;
  readonly recoveryWarnings: readonly RecoveryWarning[];
}

export interface ProjectDocumentsOptions extends ProjectLocks {
  readonly books: BookProjectRepository;
  readonly conversations: ProjectConversationRepository;
  readonly longProjects: LongProjectRepository;
  readonly queue: ProjectOperationQueue;
  readonly sessionQueueKey: string;
  readonly sessions: SessionRepository;
  now(): string;
}

/** An author who has not typed for so long is thinking, or gone. */
const AUTHOR_RESTS_MS = 10_000;

/** Opens documents and saves what is written and said in works, one step at a time in each work. */
export class ProjectDocumentCoordinator {
  /**
   * One timer for the whole coordinator, whichever work was saved last.
   */
  private rest: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: ProjectDocumentsOptions) {}

  select(selection: WorkspaceDocumentSelection): Promise<SelectedDocument> {
    const { queue, sessionQueueKey, sessions, now } = this.options;
    // The session queue is taken first and the work's queue inside it. Code that needs both must
    // keep this order, or two tasks could wait for each other.
    return queue.enqueue(sessionQueueKey, async () => {
      const { active, warnings } = await queue.enqueue(selection.projectId, async () => {
        // `load` makes no such check, so the refusal of a locked work happens here.
        assertProjectMutable(this.options, selection.projectId);
        return this.load(selection);
      });
      // Runs after the load, so a work that fails to open leaves the stored selection as it was.
      // The work's own queue is already free by now.
      const session = await sessions.save(selectedSession(selection, now()));
      return { session, active, recoveryWarnings: warnings.map(recoveryWarning) };
    });
  }

  /** A document with its work's conversation, whether or not the work may be changed. */
  async load(selection: WorkspaceDocumentSelection): Promise<{
    readonly active: ActiveSelection;
    readonly warnings: readonly string[];
  }> {
    const { conversations } = this.options;
    const document = await this.read(selection);
    // A failed conversation load is wrapped as `WorkUnavailableError`, while a failed document
    // read above passes through unchanged. Callers can thus tell the two apart.
    const { conversation, warnings } = await conversations
      .load(selection.workspaceType, selection.projectId)
      .catch((failure) => {
        throw new WorkUnavailableError(failure);
      });
    return { active: { document, conversation }, warnings };
  }

  read(selection: WorkspaceDocumentSelection): Promise<WorkspaceDocumentSnapshot> {
    return this.worksOf(selection).readDocument(selection);
  }

  save(selection: WorkspaceDocumentSelection, content: string): Promise<void> {
    // Each save postpones the refresh: saves at 0, 4 and 9 seconds lead to one refresh at 19
    // seconds, not three.
    clearTimeout(this.rest);
    this.rest = setTimeout(() => this.refreshTimes(), AUTHOR_RESTS_MS);
    return this.options.queue.enqueue(selection.projectId, async () => {
      // Checked when the task's turn comes, so a lock set while the save was waiting still stops
      // it.
      assertProjectMutable(this.options, selection.projectId);
      await this.worksOf(selection).writeDocument(selection, content);
    });
  }

  /** Brings novels the times of what was written in them, while nobody types or waits. */
  async refreshTimes(): Promise<void> {
    const { queue, longProjects } = this.options;
    // A direct call replaces the pending timer, which would otherwise repeat the work.
    clearTimeout(this.rest);
    // Each novel waits in its own queue, so a busy one does not hold back the others.
    const refreshed = longProjects.novelsWithLateTimes().map((projectId) =>
      queue.enqueue(projectId, () => {
        assertProjectMutable(this.options, projectId);
        return longProjects.refreshDocumentTimes(projectId);
      }),
    );
    await Promise.allSettled(refreshed); // a time that lags behind does no harm
  }

  saveConversation(
    projectId: string,
    conversation: Conversation,
    rewrite?: ConversationRewrite,
  ): Promise<void> {
    return this.options.queue.enqueue(projectId, async () => {
      assertProjectMutable(this.options, projectId);
      // Resolved before the save, so an invalid id or a mismatched manifest stops it with nothing
      // written.
      const workspaceType = await this.workspaceTypeFor(projectId);
      await this.options.conversations.save(workspaceType, projectId, conversation, rewrite);
    });
  }

  /**
   * Does not join the session queue, so while a `select` is still loading, this can return the
   * previous selection.
   */
  async currentSelection(): Promise<WorkspaceDocumentSelection | null> {
    return (await this.options.sessions.load()).session.currentDocument;
  }

  /** Also makes sure that the work is there, since a conversation is saved beside its manifest. */
  private async workspaceTypeFor(projectId: string): Promise<WorkspaceType> {
    const { books, longProjects } = this.options;
    // The type comes from the form of the id alone; the manifest is then read from the repository
    // for that type.
    const type = WORKSPACE_TYPES.find((kind) => projectMatchesWorkspaceType(projectId, kind));
    if (type === undefined) throw new Error("Invalid workspace project id.");
    const { id } = await (type === "long"
      ? longProjects.loadManifest(projectId)
      : books.loadManifest(type, projectId));
    // Guards against a folder whose manifest names another work, beside which the conversation
    // would otherwise be saved.
    if (id !== projectId) throw new Error("Workspace manifest id mismatch.");
    return type;
  }

  private worksOf({ workspaceType }: WorkspaceDocumentSelection) {
    // Any type other than `long` goes to the books repository, as in `workspaceTypeFor`; the two
    // choices must stay in step.
    return workspaceType === "long" ? this.options.longProjects : this.options.books;
  }
}
