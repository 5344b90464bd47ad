import type { Conversation } from "@/domain/conversation/conversation";
import { parse } from "@/domain/core/schema";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { WorkspaceProjectRegistry } from "@/domain/workspace/registries";
import { type WorkspaceSession, workspaceSessionSchema } from "@/domain/workspace/session";
import type { WorkspaceDocumentSnapshot } from "@/domain/workspace/snapshots";
import type { WorkspaceTreeNode } from "@/domain/workspace/tree-node";
import { InvalidWorkspaceJsonError } from "@/storage/files/validated-json";
import { migrateLongSelection } from "@/storage/novels/old-formats/selection-redirect";
import { WorkspaceRecord, type WorkspaceRecordOptions } from "./workspace-record";

export const WORKSPACE_SESSION_FILE = "workspace-session.json";

export interface SessionRepositoryOptions extends WorkspaceRecordOptions {
  now(): string;
}

/** Remembers which document was open. */
export class SessionRepository {
  private readonly options: SessionRepositoryOptions;
  private readonly file: WorkspaceRecord<WorkspaceSession>;
  /** Every save of a document asks for the session, and old novels have long lists of moved files. */
  private redirected: WorkspaceSession | null = null;
  /** The newest one, as long as it is not on disk. */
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
   * What can't be written, as on a full disk, holds until the app ends: an author must be able to
   * open a document even when nothing can remember it.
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

  /** A novel's files may have moved when it was brought to today's format. */
  private async redirect(session: WorkspaceSession): Promise<WorkspaceSession> {
    const { currentDocument } = session;
    if (currentDocument === null || session === this.redirected) return session;
    const document = await this.todaysSelection(currentDocument);
    const isMoved = selectionKey(document) !== selectionKey(currentDocument);
    this.redirected = isMoved
      ? await this.save({ ...session, currentDocument: document })
      : session;
    return this.redirected;
  }

  private async todaysSelection(
    selection: WorkspaceDocumentSelection,
  ): Promise<WorkspaceDocumentSelection> {
    try {
      return await migrateLongSelection(this.options.backend, selection);
    } catch (failure) {
      // The list of moved files is damaged, not the session.
      if (failure instanceof InvalidWorkspaceJsonError) return selection;
      throw failure;
    }
  }
}

/** The open document and the conversation of its work. */
export interface ActiveSelection {
  readonly document: WorkspaceDocumentSnapshot;
  readonly conversation: Conversation;
}

/**
 * Thrown by `loadSelection` when none of the work's documents can be opened, since what failed is
 * something that they share, such as the conversation.
 */
export class WorkUnavailableError extends Error {
  override readonly name = "WorkUnavailableError";

  constructor(cause: unknown) {
    super(cause instanceof Error ? cause.message : String(cause), { cause });
  }
}

export interface WorkspaceSessionRecoveryOptions {
  readonly sessions: SessionRepository;
  loadSelection(selection: WorkspaceDocumentSelection): Promise<{
    readonly active: ActiveSelection;
    readonly warnings: readonly string[];
  }>;
  now(): string;
}

/** Opens what was open when the author left, or else the first document that can be opened. */
export class WorkspaceSessionRecovery {
  private readonly options: WorkspaceSessionRecoveryOptions;

  constructor(options: WorkspaceSessionRecoveryOptions) {
    this.options = options;
  }

  async resolve(
    stored: WorkspaceSession,
    registry: WorkspaceProjectRegistry,
    trees: readonly WorkspaceTreeNode[],
    warnings: string[],
  ): Promise<{ readonly session: WorkspaceSession; readonly active: ActiveSelection | null }> {
    const { sessions } = this.options;
    const { session, needsPersist } = this.reconcile(stored, registry, warnings);
    const closedWorks = new Set<string>();
    const last = session.currentDocument;
    const lastKey = last && selectionKey(last);

    if (last) {
      const current = shownSelection(trees, last);
      const active = await this.tryLoad(current, warnings, closedWorks);
      if (active && current.title !== last.title) {
        return { session: await sessions.save({ ...session, currentDocument: current }), active };
      }
      if (active) return { session: needsPersist ? await sessions.save(session) : session, active };
    }
    for (const selection of editableSelections(trees)) {
      if (closedWorks.has(selection.projectId) || selectionKey(selection) === lastKey) continue;
      const active = await this.tryLoad(selection, warnings, closedWorks);
      if (!active) continue;
      const opened = await sessions.save(this.selectedSession(selection));
      warnings.push(`已自动打开可用作品文档：${selection.title}。`);
      return { session: opened, active };
    }
    const isObsolete = needsPersist || last !== null;
    return { session: isObsolete ? await sessions.save(sessions.empty()) : session, active: null };
  }

  /** Compares the session with the works that there are. */
  reconcile(
    session: WorkspaceSession,
    { catalog, longProjects }: WorkspaceProjectRegistry,
    warnings: string[],
  ): { readonly session: WorkspaceSession; readonly needsPersist: boolean } {
    const { currentProjectId, currentDocument, currentConversationProjectId } = session;
    if (currentProjectId === null) return { session, needsPersist: false };
    const work = [...catalog.projects, ...longProjects.projects].find(
      ({ id }) => id === currentProjectId,
    );
    if (!work || !currentDocument || currentDocument.workspaceType !== work.workspaceType) {
      warnings.push("上次选择的作品已不存在或选择状态不完整，将自动恢复。");
      return { session: this.options.sessions.empty(), needsPersist: true };
    }
    if (currentConversationProjectId === currentProjectId) return { session, needsPersist: false };
    warnings.push("上次选择的会话状态不完整，已自动修复。");
    return { session: this.selectedSession(currentDocument), needsPersist: true };
  }

  selectedSession(selection: WorkspaceDocumentSelection): WorkspaceSession {
    return selectedSession(selection, this.options.now());
  }

  private async tryLoad(
    selection: WorkspaceDocumentSelection,
    warnings: string[],
    closedWorks: Set<string>,
  ): Promise<ActiveSelection | null> {
    try {
      const loaded = await this.options.loadSelection(selection);
      warnings.push(...loaded.warnings);
      return loaded.active;
    } catch (failure) {
      const warning = `无法打开作品文档 ${selection.title}`;
      warnings.push(failure instanceof Error ? `${warning}：${failure.message}` : `${warning}。`);
      // A novel has thousands of documents: trying each of them would never end.
      if (failure instanceof WorkUnavailableError) closedWorks.add(selection.projectId);
      return null;
    }
  }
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

/** The same for one document whatever its title is. */
export function selectionKey(selection: WorkspaceDocumentSelection): string {
  const { workspaceType, projectId, documentId, documentPath } = selection;
  return [workspaceType, projectId, documentId, documentPath].join(":");
}

/** The documents that the author can write in, as the drawer shows them from top to bottom. */
export function* editableSelections(
  nodes: readonly WorkspaceTreeNode[],
): Generator<WorkspaceDocumentSelection> {
  for (const { nodeType, document, readOnly, children } of nodes) {
    if (nodeType === "document" && document && !readOnly) yield document;
    yield* editableSelections(children);
  }
}

/** The selection with the title that the document has by now. */
function shownSelection(
  trees: readonly WorkspaceTreeNode[],
  selection: WorkspaceDocumentSelection,
): WorkspaceDocumentSelection {
  const key = selectionKey(selection);
  const itsWork = trees.filter(({ projectId }) => projectId === selection.projectId);
  for (const shown of editableSelections(itsWork)) if (selectionKey(shown) === key) return shown;
  return selection;
}
