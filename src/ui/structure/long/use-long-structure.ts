import { failureMessage } from "@/application/outcome";
import type { LongStructureMutation } from "@/domain/novels/changes/structure-mutations";
import { currentState } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useStoredStructure } from "@/ui/structure/use-stored-structure";
import { type WorldbuildingLoadImpact, worldbuildingLoadImpact } from "./worldbuilding-load";

/** Applies a change and shows the result as a toast; true when it was saved. */
export type OnMutation = (mutation: LongStructureMutation, success: string) => Promise<boolean>;

/**
 * The structure of a novel as its dialog shows it. Every change names the revision that the author
 * saw, so that it never overwrites what an agent or another device wrote meanwhile.
 */
export function useLongStructure(projectId: string) {
  const { showError } = useAppToast();
  const { snapshot, pending, change } = useStoredStructure({
    read: () => currentState().loadWorkspaceLongStructure(projectId),
    unreadable: "无法读取长篇结构。",
    refused: "长篇结构修改失败。",
  });

  const onMutation: OnMutation = (mutation, success) =>
    change(
      ({ revision }) => currentState().mutateWorkspaceLongStructure(projectId, revision, mutation),
      success,
    );

  const saveAgentsMd = (text: string) =>
    change(
      ({ revision }) => currentState().saveWorkspaceLongAgentsMd(projectId, revision, text),
      "长篇上下文已保存。",
      "长篇上下文保存失败。",
    );

  const loadWorldbuilding = (sourceId: string) =>
    change(
      ({ revision }) =>
        currentState().syncWorkspaceLongWorldbuilding(projectId, revision, sourceId),
      "已加载来源长篇的世界观。",
      "世界观加载失败。",
    );

  async function reviewWorldbuilding(sourceId: string): Promise<WorldbuildingLoadImpact | null> {
    const source = await currentState().loadWorkspaceLongStructure(sourceId);
    if (source.status === "done") return worldbuildingLoadImpact(source.value, snapshot);
    showError(failureMessage(source, "无法读取来源长篇的世界观。"));
    return null;
  }

  return { snapshot, pending, onMutation, saveAgentsMd, loadWorldbuilding, reviewWorldbuilding };
}
