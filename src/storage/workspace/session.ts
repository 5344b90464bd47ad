import type { Conversation } from "@/domain/conversation/conversation";
import { parse } from "@/domain/core/schema";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { selectionKey } from "@/domain/core/workspace-records";
import { type WorkspaceSession, workspaceSessionSchema } from "@/domain/workspace/session";
import type { WorkspaceDocumentSnapshot } from "@/domain/workspace/snapshots";
import { migrateLongSelection } from "@/storage/novels/old-formats/selection-redirect";
import { WorkspaceRecord, type WorkspaceRecordOptions } from "./record";

export const WORKSPACE_SESSION_FILE = "workspace-session.json";

export interface SessionRepositoryOptions extends WorkspaceRecordOptions {
  now(): string;
}

/** Remembers which document was open. */
export class SessionRepository {
  private readonly options: SessionRepositoryOptions;
  private readonly file: WorkspaceRecord<WorkspaceSession>;
  /** The last session that `redirect` checked; old novels have long lists of moved files to read. */
  private redirected: WorkspaceSession | null = null;
  /** The newest session, while it is not on disk. */
  private unsaved: WorkspaceSession | null = null;

  constructor(options: SessionRepositoryOptions) {
    this.options = options;
    this.file = new WorkspaceRecord(WORKSPACE_SESSION_FILE, workspaceSessionSchema, options);
  }

  async load(): Promise<{
    readonly session: WorkspaceSession;
    readonly warnings: readonly string[];
  }> {
    if (this.unsaved) return { session: this.unsaved, warnings: [] };
    const warnings: string[] = [];
    const stored = await this.file.readOrSetAside((backup) =>
      warnings.push(`工作区选择状态已损坏并备份：${backup}`),
    );
    const session = stored ? await this.redirect(stored) : await this.save(this.empty());
    return { session, warnings };
  }

  /**
   * A session that cannot be written, as on a full disk, is kept in memory: the author must still be
   * able to open documents.
   */
  async save(session: WorkspaceSession): Promise<WorkspaceSession> {
    const next = parse(workspaceSessionSchema, session);
    this.unsaved = next;
    const isStored = await this.file.write(next).then(
      () => true,
      () => false,
    );
    if (isStored && this.unsaved === next) this.unsaved = null;
    return next;
  }

  empty(): WorkspaceSession {
    return {
      schemaVersion: 1,
      currentProjectId: null,
      currentDocument: null,
      currentConversationProjectId: null,
      updatedAt: this.options.now(),
    };
  }

  /** A novel's files may have moved when it was migrated. */
  private async redirect(session: WorkspaceSession): Promise<WorkspaceSession> {
    const { currentDocument } = session;
    if (currentDocument === null || session === this.redirected) return session;
    const document = await this.migratedSelection(currentDocument);
    const isMoved = selectionKey(document) !== selectionKey(currentDocument);
    this.redirected = isMoved
      ? await this.save({ ...session, currentDocument: document })
      : session;
    return this.redirected;
  }

  private async migratedSelection(
    selection: WorkspaceDocumentSelection,
  ): Promise<WorkspaceDocumentSelection> {
    // Without the list of moved files, another document opens at worst.
    return migrateLongSelection(this.options.backend, selection).catch(() => selection);
  }
}

/** The open document and the conversation of its work. */
export interface ActiveSelection {
  readonly document: WorkspaceDocumentSnapshot;
  readonly conversation: Conversation;
  /** The conversation is an empty stand-in, which can't be saved. */
  readonly isConversationUnreadable: boolean;
}

/** The session in which a document and its work's conversation are open. */
export function selectedSession(
  selection: WorkspaceDocumentSelection,
  updatedAt: string,
): WorkspaceSession {
  return {
    schemaVersion: 1,
    currentProjectId: selection.projectId,
    currentDocument: selection,
    currentConversationProjectId: selection.projectId,
    updatedAt,
  };
}
