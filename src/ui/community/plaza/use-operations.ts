/*
 * Carries out what a user does to a plaza team and brings the list and the open detail in line
 * with the outcome. Each operation awaits a store action and changes the shown data only if that
 * gave a result. Small changes are patched in place, whereas a deletion reads the list again.
 */
import { useState } from "react";
import type {
  AgentTeamMarketplaceDetail,
  AgentTeamMarketplaceSummary as Team,
} from "@/domain/community/plaza/records";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { TEAM_NOW_SHOWN } from "./labels";
import type { PlazaList } from "./use-list";

export type PlazaOperations = ReturnType<typeof usePlazaOperations>;

/** What can be done to the teams of one list, from a card or from the detail. */
export function usePlazaOperations(list: PlazaList, mine: boolean) {
  const actions = useAppStore((app) => app.agentTeamPlazaActions);
  const { showSuccess } = useAppToast();
  const [detail, setDetail] = useState<AgentTeamMarketplaceDetail | null>(null);
  const [deleteTarget, setDeleteTarget] = useState<Team | null>(null);
  const [installingId, setInstallingId] = useState<string | null>(null);

  const patch = (id: string, fields: Partial<Team>) => {
    list.patch(id, fields);
    // The id is checked when the update is applied, so a detail opened in the meantime for another
    // team is left alone.
    setDetail((open) => (open?.id === id ? { ...open, ...fields } : open));
  };

  return {
    detail,
    deleteTarget,
    installingId,
    openDetail: async ({ id }: Team) => {
      const found = await actions.detail(id, mine);
      if (found) setDetail(found);
    },
    closeDetail: () => setDetail(null),
    like: async ({ id, likedByMe }: Team) => {
      const result = await actions.like({ id, liked: !likedByMe });
      // The count comes from the result, not from adding one here, so likes by others show up too.
      if (result) patch(id, { likedByMe: result.liked, likeCount: result.likeCount });
    },
    install: async ({ id, downloadCount }: Team) => {
      setInstallingId(id);
      const result = await actions.install(id);
      // Cleared before the result is checked, so that the button is freed after a failed install
      // as well.
      setInstallingId(null);
      if (!result) return;
      if (result.downloadCounted) patch(id, { downloadCount: downloadCount + 1 });
      showSuccess(`已安装为「${result.teamName}」，可在智能体团队中启用。`);
    },
    setEnabled: async ({ id }: Team, enabled: boolean) => {
      const result = await actions.setEnabled({ id, enabled });
      if (!result) return;
      patch(id, result);
      showSuccess(displayMessage(result));
    },
    askDelete: (team: Team) => setDeleteTarget(team),
    cancelDelete: () => setDeleteTarget(null),
    confirmDelete: async () => {
      // A failed deletion returns before the target is cleared, so the question stays open.
      if (!deleteTarget || !(await actions.delete(deleteTarget.id))) return;
      setDeleteTarget(null);
      setDetail(null);
      showSuccess("团队已删除，服务端将保留约 10 天后清理。");
      // Without a number the page on show is read again, not the first.
      list.reload();
    },
  };
}

function displayMessage({ enabled, status }: Team): string {
  // Disabled is tested first, because a published team that is disabled is hidden as well.
  if (!enabled) return "已停用，团队不会在广场显示。";
  return status === "published" ? TEAM_NOW_SHOWN : "已启用，审核通过后会在广场显示。";
}
