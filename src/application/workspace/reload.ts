import { isOpenDocumentStale } from "@/application/busy-flags";
import { EMPTY_RUN_STATE } from "@/application/runs/state";
import type { WorkspacePersistence } from "@/application/saving/workspace-persistence";
import type { QuillmereService } from "@/application/service";
import type { AppState, StoreAccess } from "@/application/state";
import { withAvailableSelectedModel } from "@/domain/conversation/sessions";
import type { AppError } from "@/domain/core/app-error";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { WorkspaceBootstrap } from "@/storage/workspace/loads";
import { sameWorkspaceDocument } from "./document-selection";
import {
  type LoadedContentState,
  mergeLongProjectReload,
  type WorkspaceViewState,
  workspaceStateFromLoad,
} from "./view-state";

type LoadedState = LoadedContentState & WorkspaceViewState;

/** Replaces what is shown by what is on disk. A reload never replaces text typed meanwhile. */
export interface WorkspaceReload {
  /** Shows a document that was opened inside the gate, where nothing can have been typed. */
  show(opened: LoadedState): void;
  /** `load` is for a caller that shows more of the loaded workspace than its works. */
  refreshWorkspace(load?: () => Promise<WorkspaceBootstrap>): Promise<void>;
  /**
   * Frees the open work after a start that failed to read what a crash had left, and so has locked it.
   * Never fails: whatever the work keeps refusing says why.
   */
  retryLockedWork(): Promise<void>;
  /** Reads one novel again, and everything only when that is not enough. */
  refreshLongProject(projectId: string): Promise<void>;
  /** Reads as little as it takes to show one changed work. */
  refreshWork(projectId: string, workspaceType: WorkspaceType): Promise<void>;
  /** Reads only the open text, and so may run beside a streaming reply. Fails when it is gone. */
  refreshOpenDocument(): Promise<void>;
  /**
   * For what was typed during a write that has left its document gone or locked: the next start saves it
   * as a work of its own. Nothing can be typed until the next reload.
   */
  setTypedTextAside(): void;
}

interface WorkspaceReloadOptions {
  readonly store: StoreAccess;
  readonly service: Pick<QuillmereService, "workspace" | "projects" | "documents" | "textJournal">;
  readonly persistence: WorkspacePersistence;
}

/** Goes with every text that was just read. */
const FROM_DISK = {
  saveState: "saved",
  isOpenDocumentStale: false,
  isOpenDocumentMoving: false,
} as const;

export const TEXT_SET_ASIDE: AppError = {
  code: "storage",
  message: "刚才输入的文字没能放回原来的文档，下次打开应用时会另存为新作品。",
};

export function createWorkspaceReload({
  store: { get, set },
  service,
  persistence: { documents, conversations },
}: WorkspaceReloadOptions): WorkspaceReload {
  function show(opened: LoadedState, kept: Partial<AppState> = {}): void {
    const projectId = opened.activeDocument?.projectId ?? null;
    conversations.acceptLoadedConversation({ projectId, conversation: opened.conversation });
    const conversation = withAvailableSelectedModel(opened.conversation, get().modelSettings);
    const workspaceTrees = withUnreadTrees(opened, get());
    set({ ...opened, ...FROM_DISK, workspaceTrees, conversation, ...kept });
    if (conversation !== opened.conversation) {
      conversations.persistConversationNow().catch(() => {}); // its save state shows the failure
    }
  }

  async function refreshWorkspace(load = () => service.workspace.reload()): Promise<void> {
    const before = get();
    // The load may finish an agent's change: what is typed from then on belongs to the text before it.
    if (isLocked(before)) set({ isOpenDocumentStale: true });
    const loaded = workspaceStateFromLoad(await load());
    const now = get();
    if (!sameWorkspaceDocument(now.activeDocument, before.activeDocument)) {
      return refreshWorkspace(load); // the load may be older than the author's new selection
    }
    const hasNewerText = wasEdited(before, now);
    if (hasNewerText && !sameWorkspaceDocument(loaded.activeDocument, now.activeDocument)) {
      await saveLeavingText();
      return refreshWorkspace(load);
    }
    const isSameWork = loaded.activeDocument?.projectId === now.activeDocument?.projectId;
    const { conversation, isConversationUnreadable, conversationSaveState, conversationSaveError } =
      now;
    const shownConversation = {
      conversation,
      isConversationUnreadable,
      conversationSaveState,
      conversationSaveError,
    };
    // One that is shown already outlasts a read that fails.
    const keepsConversation = isSameWork && loaded.isConversationUnreadable;
    show(keepsConversation ? { ...loaded, ...shownConversation } : loaded, {
      ...(hasNewerText && newerText(now, loaded.document)),
      ...(isSameWork && conversationMovedOn(before, now) && shownConversation),
    });
    saveCarriedOver(now);
  }

  async function saveLeavingText(): Promise<void> {
    const isGone =
      isOpenDocumentStale(get()) &&
      (await refreshOpenDocument().then(
        () => false,
        () => true,
      ));
    if (isGone) setTypedTextAside();
    else await documents.flushDocument();
  }

  function setTypedTextAside(): void {
    const { activeDocument: selection, document: content, saveState } = get();
    if (saveState !== "saved") {
      service.textJournal.postpone({ selection, content });
      set({ lastError: TEXT_SET_ASIDE });
    }
    set({ saveState: "saved", isOpenDocumentMoving: true });
  }

  async function retryLockedWork(): Promise<void> {
    try {
      const { activeDocument } = get();
      if (activeDocument) service.documents.assertTakesMessages(activeDocument.projectId);
    } catch {
      await refreshWorkspace().catch(() => {});
    }
  }

  async function refreshLongProject(projectId: string): Promise<void> {
    const before = get();
    const open = before.activeDocument?.projectId === projectId ? before.activeDocument : null;
    const reload = await service.projects.reloadLongProject(projectId, open).catch(() => null); // the full reload finds out what is wrong
    const now = get();
    const isSameDocument = sameWorkspaceDocument(now.activeDocument, before.activeDocument);
    const merged = reload && isSameDocument && mergeLongProjectReload(now, projectId, reload);
    if (!merged) return refreshWorkspace();
    if (open === null) return set(merged);
    if (!reload.document) return refreshWorkspace();

    const { selection, content } = reload.document;
    if (!wasEdited(before, now)) {
      set({ ...merged, ...FROM_DISK, activeDocument: selection, document: content });
    } else if (sameWorkspaceDocument(selection, open)) {
      set({ ...merged, ...FROM_DISK, activeDocument: selection, ...newerText(now, content) });
      saveCarriedOver(now);
    } else {
      await refreshWorkspace();
    }
  }

  async function refreshOpenDocument(): Promise<void> {
    const before = get();
    if (before.activeDocument === null) return;
    const { content } = await service.documents.read(before.activeDocument);
    const now = get();
    if (!wasEdited(before, now)) return set({ ...FROM_DISK, document: content });
    set({ ...FROM_DISK, ...newerText(now, content) });
    saveCarriedOver(now);
  }

  /** What the author has typed since the read began, carried over where an agent changed the text. */
  function newerText(now: AppState, stored: string): Partial<AppState> {
    const { document, saveState } = now;
    if (!isOpenDocumentStale(now)) return { document, saveState };
    // The change of a locked work is yet to be finished, and may not have reached this text.
    if (isLocked(now)) return { document, saveState, isOpenDocumentStale: true };
    return { document: documents.carryOver(stored), saveState };
  }

  function isLocked({ activeDocument }: AppState): boolean {
    try {
      if (activeDocument) service.documents.assertEditable(activeDocument.projectId);
      return false;
    } catch {
      return true;
    }
  }

  function saveCarriedOver(before: AppState): void {
    if (!isOpenDocumentStale(before) || isOpenDocumentStale(get())) return;
    if (get().saveState !== "saved") documents.scheduleDocument(documents.captureDocument());
  }

  return {
    show: (opened) => show(opened, EMPTY_RUN_STATE),
    refreshWorkspace,
    retryLockedWork,
    refreshLongProject,
    refreshWork: (projectId, workspaceType) =>
      workspaceType === "long" ? refreshLongProject(projectId) : refreshWorkspace(),
    refreshOpenDocument,
    setTypedTextAside,
  };
}

/** A work that is still registered but could not be read stays in the drawer as it was. */
function withUnreadTrees(loaded: WorkspaceViewState, shown: WorkspaceViewState) {
  const projects = loaded.workspaceCatalog?.projects ?? [];
  if (loaded.workspaceTrees.length === projects.length) return loaded.workspaceTrees;
  const trees = new Map(
    [...shown.workspaceTrees, ...loaded.workspaceTrees].map((tree) => [tree.projectId, tree]),
  );
  return projects.flatMap(({ id }) => trees.get(id) ?? []);
}

/** Whether a read between the two states may have missed text. A save may have ended meanwhile. */
function wasEdited(before: AppState, now: AppState): boolean {
  return (
    before.saveState !== "saved" || now.saveState !== "saved" || now.document !== before.document
  );
}

function conversationMovedOn(before: AppState, now: AppState): boolean {
  return before.conversationSaveState !== "saved" || now.conversation !== before.conversation;
}
