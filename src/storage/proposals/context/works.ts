import type { BookProjectManifest } from "@/domain/books/manifest";
import { allConversationMessages } from "@/domain/conversation/sessions";
import type { BookType, WorkspaceType } from "@/domain/core/workspace-records";
import type { ProjectConversationRepository } from "@/storage/conversations/repository";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { PROJECT_AGENTS_FILE, projectFilePath } from "@/storage/files/layout/project-paths";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { LoadedLongProject } from "@/storage/novels/parse-cache";

export interface AgentWorksOptions {
  readonly backend: FileTreeBackend;
  readonly queue: ProjectOperationQueue;
  readonly books: { loadManifest(type: BookType, projectId: string): Promise<BookProjectManifest> };
  readonly longProjects: { load(projectId: string): Promise<LoadedLongProject> };
  readonly conversations: Pick<ProjectConversationRepository, "readCurrent">;
  /** Throws while the work is locked. */
  assertMutable(projectId: string): void;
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
    const { books } = this.options;
    const manifest = await this.whenIdle(projectId, () => books.loadManifest(type, projectId));
    if (manifest.id !== projectId || manifest.bookType !== type) throw mismatch();
    return manifest;
  }

  async loadLong(projectId: string, mismatch: () => Error): Promise<LoadedLongProject> {
    const novel = await this.whenIdle(projectId, () => this.options.longProjects.load(projectId));
    if (novel.manifest.id !== projectId || novel.index.bookId !== projectId) throw mismatch();
    return novel;
  }

  /** Of all the sessions of the work's conversation. */
  async loadMessageIds(projectId: string, type: WorkspaceType): Promise<ReadonlySet<string>> {
    const read = () => this.options.conversations.readCurrent(type, projectId);
    const { conversation } = await this.whenIdle(projectId, read);
    return new Set(allConversationMessages(conversation).map(({ id }) => id));
  }

  /** Null when the work has none. */
  async loadAgentsMd(projectId: string, type: WorkspaceType): Promise<string | null> {
    const { backend } = this.options;
    const path = projectFilePath(type, projectId, PROJECT_AGENTS_FILE);
    return (await backend.exists(path)) ? backend.read(path) : null;
  }

  /** An approval locks its work while it writes. In the queue, a read waits for it and is not refused. */
  private whenIdle<T>(projectId: string, load: () => Promise<T>): Promise<T> {
    return this.options.queue.enqueue(projectId, () => {
      this.options.assertMutable(projectId);
      return load();
    });
  }
}
