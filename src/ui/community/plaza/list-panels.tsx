import { Text } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { DeletePanel } from "@/ui/community/list/delete-panel";
import { MarketplacePanel } from "@/ui/community/panel";
import { TeamPlazaDetail } from "./detail";
import { type InstalledVersions, teamInstallAction } from "./rules";
import { useTeamPlazaStyles } from "./styles";
import type { PlazaOperations } from "./use-operations";

interface ListPanelsProps {
  readonly operations: PlazaOperations;
  readonly versions: InstalledVersions;
}

export function TeamPlazaListPanels({ operations, versions }: ListPanelsProps) {
  const styles = useTeamPlazaStyles();
  const pending = useAppStore((app) => app.agentTeamPlazaPending);
  const { detail, deleteTarget, installingId } = operations;
  return (
    <>
      {detail && (
        <MarketplacePanel
          title="团队详情"
          backLabel="返回团队广场"
          onClose={operations.closeDetail}
        >
          <TeamPlazaDetail
            detail={detail}
            install={teamInstallAction(detail, versions, installingId === detail.id)}
            pending={pending}
            onLike={() => void operations.like(detail)}
            onInstall={() => void operations.install(detail)}
          />
        </MarketplacePanel>
      )}
      {deleteTarget && (
        <DeletePanel
          title="删除发布"
          backLabel="返回我的发布"
          confirmLabel="删除发布"
          pending={pending}
          onConfirm={() => void operations.confirmDelete()}
          onClose={operations.cancelDelete}
        >
          <Text role="heading" style={styles.title}>{`删除「${deleteTarget.title}」？`}</Text>
          <Text style={styles.text}>
            团队会立即从广场隐藏，服务端保留约 10 天后清理。已经安装到本地的副本不受影响。
          </Text>
        </DeletePanel>
      )}
    </>
  );
}
