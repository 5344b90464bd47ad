/*
 * Connects the history menu to the app's state. Conversation, lock and run state come from the
 * store, and the calls that read and delete are picked by whether a library is open. The outcome
 * of a deletion becomes a toast for the author and a boolean for the menu.
 */
import { isBlocked, isRunActive } from "@/application/busy-flags";
import { openConversation } from "@/application/conversation/open-chat";
import { isLibraryOpen, openLibrarySelection } from "@/application/libraries/state";
import { failureMessage } from "@/application/outcome";
import { useAppStore } from "@/ui/app-store";
import { moveDraftToOpenChat } from "@/ui/chat/use-draft";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { ConversationHistoryMenu } from "./menu";

interface WorkspaceHistoryProps {
  readonly onSelect: (sessionId: string) => void;
  readonly onClose: () => void;
}

/** The history of the open library or work. It subscribes to the conversation: mount it only while open. */
export function WorkspaceHistory({ onSelect, onClose }: WorkspaceHistoryProps) {
  const { showSuccess, showError } = useAppToast();
  const conversation = useAppStore(openConversation);
  // Used as the menu's key: another library or work mounts a new menu, without the layer or
  // pending state of the last one.
  const projectId = useAppStore(
    (app) => openLibrarySelection(app)?.libraryId ?? app.activeDocument?.projectId ?? "legacy",
  );
  const locked = useAppStore((app) => isBlocked(app, "conversation-change"));
  const isRunning = useAppStore(isRunActive);
  const deleteConversation = useAppStore((app) =>
    isLibraryOpen(app) ? app.deleteLibraryConversation : app.deleteConversation,
  );
  const readExcerpt = useAppStore((app) =>
    isLibraryOpen(app) ? app.readLibraryConversationExcerpt : app.readConversationExcerpt,
  );

  const deleteSession = async (sessionId: string) => {
    const outcome = await deleteConversation(sessionId);
    if (outcome.status === "done") {
      // `conversation` belongs to the render that started the deletion, so its active id can still
      // be the deleted one, even if the store has moved on.
      if (sessionId === conversation.activeSessionId) moveDraftToOpenChat(sessionId);
      showSuccess("对话已删除。");
    } else showError(failureMessage(outcome, "当前无法删除对话，请稍后重试。"));
    return outcome.status === "done";
  };

  return (
    <ConversationHistoryMenu
      key={projectId}
      conversation={conversation}
      disabled={locked}
      isRunning={isRunning}
      readExcerpt={readExcerpt}
      onSelect={onSelect}
      onDelete={deleteSession}
      onClose={onClose}
    />
  );
}
