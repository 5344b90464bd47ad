import { withAvailableSelectedModel } from "@/domain/models/available-model";
import { sameWorkspaceDocument } from "./document-selection";
import type { ConversationPersistence } from "./saving/conversation-persistence";
import type { QuillmereService } from "./service";
import type { StoreAccess } from "./state";
import {
  type LoadedContentState,
  mergeLongProjectReload,
  type WorkspaceViewState,
  workspaceStateFromLoad,
} from "./view-state";

/** Shows what is on disk in place of what was shown: whoever calls has saved what was typed. */
export interface WorkspaceRefresh {
  /** Shows a document that was opened. Its conversation may have a model that is gone by now. */
  show(opened: LoadedContentState & WorkspaceViewState): void;
  refreshWorkspace(): Promise<void>;
  /** Reads one novel again, and everything only when that is not enough. */
  refreshLongProject(projectId: string): Promise<void>;
}

interface WorkspaceRefreshOptions {
  readonly store: StoreAccess;
  readonly service: QuillmereService;
  readonly conversations: ConversationPersistence;
}

export function createWorkspaceRefresh({
  store: { get, set },
  service,
  conversations,
}: WorkspaceRefreshOptions): WorkspaceRefresh {
  function show(opened: LoadedContentState & WorkspaceViewState): void {
    const projectId = opened.activeDocument?.projectId ?? null;
    conversations.acceptLoadedConversation({ projectId, conversation: opened.conversation });
    const conversation = withAvailableSelectedModel(opened.conversation, get().modelSettings);
    set({ ...opened, conversation, lastError: null, saveState: "saved" });
    if (conversation !== opened.conversation) {
      conversations.persistConversationNow().catch(() => {}); // its save state shows it
    }
  }

  async function refreshWorkspace(): Promise<void> {
    show(workspaceStateFromLoad(await service.bootstrap()));
  }

  async function refreshLongProject(projectId: string): Promise<void> {
    const { activeDocument } = get();
    const isActive = activeDocument?.projectId === projectId;
    const reload = await service
      .reloadWorkspaceLongProject(projectId, isActive ? activeDocument : null)
      .catch(() => null); // reading everything again finds out what is wrong
    const isSameDocument = sameWorkspaceDocument(get().activeDocument, activeDocument);
    const merged = reload && isSameDocument && mergeLongProjectReload(get(), projectId, reload);
    if (!merged || (isActive && !reload.document)) return refreshWorkspace();

    const { document } = reload;
    set({
      ...merged,
      ...(isActive && document
        ? { activeDocument: document.selection, document: document.content }
        : {}),
      lastError: null,
      saveState: "saved",
    });
  }

  return { show, refreshWorkspace, refreshLongProject };
}
