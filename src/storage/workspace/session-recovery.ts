import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { selectionKey, type WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { WorkspaceProjectRegistry } from "@/domain/workspace/registries";
import type { WorkspaceSession } from "@/domain/workspace/session";
import { findWorkspaceDocumentSelection, workOf } from "@/domain/workspace/work-documents";
import { withReason } from "@/storage/files/with-reason";
import { type ActiveSelection, type SessionRepository, selectedSession } from "./session";

export interface WorkspaceSessionRecoveryOptions {
  readonly sessions: SessionRepository;
  loadSelection(selection: WorkspaceDocumentSelection): Promise<{
    readonly active: ActiveSelection;
    readonly warnings: readonly string[];
  }>;
  now(): string;
}

interface ResolvedSession {
  readonly session: WorkspaceSession;
  readonly active: ActiveSelection | null;
}

/** A novel has thousands of documents, too many to try and warn of each. */
const MAX_TRIES = 10;

/** Opens what was open when the author left, or else the first document that can be opened. */
export class WorkspaceSessionRecovery {
  private readonly options: WorkspaceSessionRecoveryOptions;

  constructor(options: WorkspaceSessionRecoveryOptions) {
    this.options = options;
  }

  /** At start-up: any failure to read the stored selection leads to a fallback. */
  async resolve(
    stored: WorkspaceSession,
    registry: WorkspaceProjectRegistry,
    trees: readonly WorkspaceTreeNode[],
    warnings: string[],
  ): Promise<ResolvedSession> {
    const { sessions } = this.options;
    const { session, needsPersist } = this.reconcile(stored, registry, warnings);
    const failures = new Map<string, number>();
    const last = session.currentDocument;
    const isLeftOut = last !== null && isLeftOutOf(trees, last);
    const active =
      last && !isLeftOut && (await this.tryLoad(shownSelection(trees, last), warnings, failures));
    if (active) return this.keepOpen(session, active, needsPersist);
    const candidates = isLeftOut ? ownWorkFirst(trees, last) : trees;
    const fallback = await this.openFirst(candidates, last, warnings, failures);
    if (fallback) return fallback;
    const isObsolete = needsPersist || last !== null;
    return { session: isObsolete ? await sessions.save(sessions.empty()) : session, active: null };
  }

  /**
   * After a change: falls back only when the drawer no longer has the selected document. When it cannot
   * be read, or is gone and no other opens, this fails and leaves the stored selection as it is.
   */
  async reopen(
    stored: WorkspaceSession,
    registry: WorkspaceProjectRegistry,
    trees: readonly WorkspaceTreeNode[],
    warnings: string[],
  ): Promise<ResolvedSession> {
    const { session, needsPersist } = this.reconcile(stored, registry, warnings);
    const last = session.currentDocument;
    if (last && !isLeftOutOf(trees, last)) {
      return this.keepOpen(session, await this.load(last, trees, warnings), needsPersist);
    }
    const fallback = await this.openFirst(ownWorkFirst(trees, last), last, warnings, new Map());
    if (fallback) return fallback;
    // Without a selection, as after the deletion of the open work, the root text opens instead.
    if (last && registry.catalog.projects.length + registry.longProjects.projects.length > 0) {
      throw new Error("No work could be opened.");
    }
    const { sessions } = this.options;
    return { session: needsPersist ? await sessions.save(session) : session, active: null };
  }

  /** Repairs a session that is incomplete, or names a work that is not registered. */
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

  /** Stores the session when it was repaired or the document has a new title. */
  private async keepOpen(
    session: WorkspaceSession,
    active: ActiveSelection,
    needsPersist: boolean,
  ): Promise<ResolvedSession> {
    const currentDocument = active.document.selection;
    const isCurrent = !needsPersist && currentDocument.title === session.currentDocument?.title;
    if (isCurrent) return { session, active };
    return { session: await this.options.sessions.save({ ...session, currentDocument }), active };
  }

  private async load(
    selection: WorkspaceDocumentSelection,
    trees: readonly WorkspaceTreeNode[],
    warnings: string[],
  ): Promise<ActiveSelection> {
    if (!workOf(trees, selection.projectId)) {
      throw new Error(`The open work could not be read: ${selection.projectId}`);
    }
    const loaded = await this.options.loadSelection(shownSelection(trees, selection));
    warnings.push(...loaded.warnings);
    return loaded.active;
  }

  private async openFirst(
    trees: readonly WorkspaceTreeNode[],
    tried: WorkspaceDocumentSelection | null,
    warnings: string[],
    failures: Map<string, number>,
  ): Promise<ResolvedSession | null> {
    const triedKey = tried && selectionKey(tried);
    for (const selection of editableSelections(trees)) {
      const failed = failures.get(selection.projectId) ?? 0;
      if (failed >= MAX_TRIES || selectionKey(selection) === triedKey) continue;
      const active = await this.tryLoad(selection, warnings, failures);
      if (!active) continue;
      const session = await this.options.sessions.save(this.selectedSession(selection));
      warnings.push(`已自动打开可用作品文档：${selection.title}。`);
      return { session, active };
    }
    return null;
  }

  private async tryLoad(
    selection: WorkspaceDocumentSelection,
    warnings: string[],
    failures: Map<string, number>,
  ): Promise<ActiveSelection | null> {
    try {
      const loaded = await this.options.loadSelection(selection);
      warnings.push(...loaded.warnings);
      return loaded.active;
    } catch (failure) {
      warnings.push(withReason(`无法打开作品文档 ${selection.title}`, failure));
      failures.set(selection.projectId, (failures.get(selection.projectId) ?? 0) + 1);
      return null;
    }
  }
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

/** Whether the document was deleted, or is hidden as the text of a closed plot stage. */
function isLeftOutOf(
  trees: readonly WorkspaceTreeNode[],
  { projectId, documentId }: WorkspaceDocumentSelection,
): boolean {
  const isRead = workOf(trees, projectId) !== undefined;
  return isRead && findWorkspaceDocumentSelection(trees, projectId, documentId) === null;
}

/** The author stays in the work, and so in its conversation, whose document is gone. */
function ownWorkFirst(
  trees: readonly WorkspaceTreeNode[],
  gone: WorkspaceDocumentSelection | null,
): readonly WorkspaceTreeNode[] {
  const ownWork = trees.filter(({ projectId }) => projectId === gone?.projectId);
  return [...ownWork, ...trees.filter((tree) => !ownWork.includes(tree))];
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
