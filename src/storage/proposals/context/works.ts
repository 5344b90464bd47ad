import type { BookProjectManifest } from "@/domain/books/manifest";
import type { BookType, WorkspaceType } from "@/domain/core/workspace-records";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { ProjectConversationRepository } from "@/storage/conversations/repository";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { PROJECT_AGENTS_FILE, projectFilePath } from "@/storage/files/layout/project-paths";
import type { LoadedLongProject } from "@/storage/novels/parse-cache";
import type { AgentProposalRepository } from "@/storage/proposals/records/proposal-repository";
import type { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";

export interface AgentWorksOptions {
  readonly backend: FileTreeBackend;
  readonly locks: AgentTransactionLocks;
  readonly books: { loadManifest(type: BookType, projectId: string): Promise<BookProjectManifest> };
  readonly longProjects: { load(projectId: string): Promise<LoadedLongProject> };
  readonly conversations: Pick<ProjectConversationRepository, "listSessions" | "readForExport">;
  readonly proposals: Pick<AgentProposalRepository, "select">;
}

/**
 * Loads the structure of works for agents. Both loaders refuse a work that is another than the one
 * asked for, with the error that `mismatch` makes.
 */
export class AgentWorks {
  constructor(private readonly options: AgentWorksOptions) {}

  async loadBook(
    projectId: string,
    type: BookType,
    mismatch: () => Error,
  ): Promise<BookProjectManifest> {
    const { locks, books } = this.options;
    const manifest = await locks.runExclusive(projectId, () => books.loadManifest(type, projectId));
    if (manifest.id !== projectId || manifest.bookType !== type) throw mismatch();
    return manifest;
  }

  async loadLong(projectId: string, mismatch: () => Error): Promise<LoadedLongProject> {
    const { locks, longProjects } = this.options;
    const novel = await locks.runExclusive(projectId, () => longProjects.load(projectId));
    if (novel.manifest.id !== projectId || novel.index.bookId !== projectId) throw mismatch();
    return novel;
  }

  /**
   * The proposals that wait for the author, of one session or of all. One whose conversation was
   * deleted stays pending, but has no card and can't be applied.
   */
  async reviewableProposals(
    projectId: string,
    type: WorkspaceType,
    sessionId?: string,
  ): Promise<readonly AgentProposal[]> {
    const { proposals } = await this.options.proposals.select(type, projectId);
    if (proposals.length === 0) return proposals;
    const messageIds = await this.loadMessageIds(projectId, type, sessionId);
    return proposals.filter(({ assistantMessageId }) => messageIds.has(assistantMessageId));
  }

  /** Of all sessions of the work's conversation, or those of one that can show its proposals. */
  private loadMessageIds(
    projectId: string,
    type: WorkspaceType,
    sessionId?: string,
  ): Promise<ReadonlySet<string>> {
    const { locks, conversations } = this.options;
    return locks.runExclusive(projectId, async () => {
      if (sessionId === undefined) {
        const sessions = await conversations.listSessions(type, projectId);
        return new Set(sessions.flatMap(({ messageIds }) => messageIds));
      }
      // After a damage, another session has the replies of one that can't be read, or came back by sync.
      const session = await conversations
        .readForExport(type, projectId, sessionId)
        .catch(() => null);
      const own = session?.messages.filter(({ remote }) => !remote) ?? [];
      return new Set(own.map(({ id }) => id));
    });
  }

  /** Null when the work has none. */
  async loadAgentsMd(projectId: string, type: WorkspaceType): Promise<string | null> {
    const { backend } = this.options;
    const path = projectFilePath(type, projectId, PROJECT_AGENTS_FILE);
    return (await backend.exists(path)) ? backend.read(path) : null;
  }
}
