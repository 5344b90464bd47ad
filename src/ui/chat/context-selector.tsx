/*
 * Fills the selector with works and documents from the app store and turns a choice back into a
 * switch of the open document. Both callbacks look up the chosen id among the options and give its
 * selection to switchTo, which asks the store to open it and shows an error when the outcome is
 * not done.
 */
import { failureMessage } from "@/application/outcome";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { currentState, useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useDelayedFlag } from "@/ui/kit/use-delayed-flag";
import { ConversationContextSelector } from "@/ui/workspace/context/conversation-context-selector";
import { conversationWorkspaceContext } from "@/ui/workspace/context/conversation-workspace-context";

/** Chooses the work and the document that a new conversation is about. */
export function ChatContextSelector({ busy }: { readonly busy: boolean }) {
  const trees = useAppStore((app) => app.workspaceTrees);
  const open = useAppStore((app) => app.activeDocument);
  // Selects only the title, so other changes to the catalog cause no render here. It is undefined
  // while no catalog is loaded or no document is open.
  const title = useAppStore(
    (app) => app.workspaceCatalog?.projects.find(({ id }) => id === open?.projectId)?.title,
  );
  const { showError } = useAppToast();
  // Only the look is delayed. switchTo checks busy itself, so a choice made before the selector
  // appears disabled is still ignored.
  const looksBusy = useDelayedFlag(busy);
  const { bookTitle, bookOptions, stageLabel, stageTree } = conversationWorkspaceContext(
    trees,
    open,
    title,
  );

  // An id without a matching option arrives as undefined and changes nothing.
  const switchTo = async (selection: WorkspaceDocumentSelection | undefined) => {
    if (busy || !selection) return;
    const outcome = await currentState().selectWorkspaceDocument(selection);
    if (outcome.status !== "done") showError(failureMessage(outcome, "写作上下文切换失败。"));
  };

  return (
    <ConversationContextSelector
      bookTitle={bookTitle}
      bookOptions={bookOptions}
      selectedBookId={open?.projectId ?? null}
      stageLabel={stageLabel}
      stageTree={stageTree}
      selectedDocumentId={open?.documentId ?? null}
      disabled={looksBusy}
      onSelectBook={(id) => switchTo(bookOptions.find((book) => book.projectId === id)?.selection)}
      onSelectStage={(id) => {
        const { stageOptions } = conversationWorkspaceContext(trees, open); // built on first use
        void switchTo(stageOptions.find((stage) => stage.documentId === id)?.selection);
      }}
    />
  );
}
