/*
 * Gives the drawer's tree its two reorder handlers: one saves a new order through the store, the
 * other explains why a move is blocked.
 */
import { useRef } from "react";
import { failureMessage } from "@/application/outcome";
import type { ReorderRequest } from "@/domain/core/lists/in-order";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { RECORDED_CHAPTER_ORDER_MESSAGE } from "@/domain/novels/changes/chapter-order";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** Saves a group's new order and shows the result as a toast. */
export function useDocumentReorder() {
  const reorderWorkspaceDocuments = useAppStore((app) => app.reorderWorkspaceDocuments);
  const { showSuccess, showError } = useAppToast();
  // A ref changes at once, so a second drop before the next render is already ignored.
  const isSaving = useRef(false);

  return async (projectId: string, type: WorkspaceType, request: ReorderRequest) => {
    if (isSaving.current) return;
    isSaving.current = true;
    // `finally` frees the lock after a rejection too; otherwise no later order could be saved.
    const outcome = await reorderWorkspaceDocuments(projectId, type, request).finally(() => {
      isSaving.current = false;
    });
    if (outcome.status === "done") showSuccess("顺序已保存。");
    else showError(failureMessage(outcome, "排序未保存，请重试。"));
  };
}

export function useReorderBlockedNotice() {
  const { showError } = useAppToast();
  return () => showError(RECORDED_CHAPTER_ORDER_MESSAGE);
}
