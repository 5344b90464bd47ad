import type { AgentTool } from "@/agent/loop/tool";
import type { ToolScope } from "./scope";
import { createLibraryToolState, type FailedLibraryChange, type LibraryToolEntry } from "./state";

/** A change is staged while the run goes on, so its own result can't say whether that has worked. */
export function tellingOfFailedChanges(tool: AgentTool, scope: ToolScope): AgentTool {
  return {
    ...tool,
    async execute(...call) {
      const failed = scope.takeFailedChanges?.() ?? [];
      for (const change of failed) takeBack(scope, change);
      const result = await tool.execute(...call);
      if (failed.length === 0) return result;
      const text = [
        "【修改没有成功】",
        ...failed.map(({ mutation, reason }) => `- 《${mutation.title}》：${reason}`),
        "资料库里没有以上修改，不要说成已经提交或保存。如仍需要，先重新读取最新内容再提交一次；还是不成功，就在回复里告诉用户。",
        "\n",
      ].join("\n");
      return { ...result, content: [{ type: "text", text }, ...(result.content ?? [])] };
    },
  };
}

/** The tools go on from the stored text, which the model has to read first. */
function takeBack({ entries, overview, seen }: ToolScope, change: FailedLibraryChange): void {
  const { mutation, workspace } = change;
  const stored = createLibraryToolState(workspace);
  if (mutation.operation === "edit-overview") {
    Object.assign(overview, stored.overview);
    return;
  }
  const at = entries.findIndex((entry) =>
    mutation.operation === "edit"
      ? entry.documentId === mutation.documentId
      : entry.pendingCreate && entry.stageId === mutation.stageId && entry.title === mutation.title,
  );
  const entry = entries[at];
  if (!entry) return;
  seen.delete(entry.entryId);
  const isSame = ({ entryId, stageId, title }: LibraryToolEntry) =>
    entry.pendingCreate
      ? stageId === entry.stageId && title === entry.title // once accepted, it has another id
      : entryId === entry.entryId;
  entries.splice(at, 1, ...stored.entries.filter(isSame));
}
