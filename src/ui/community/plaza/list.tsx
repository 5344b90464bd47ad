import { useState } from "react";
import { Text, View } from "react-native";
import type {
  AgentTeamMarketplaceListFilter,
  AgentTeamMarketplaceSummary,
} from "@/domain/community/plaza/records";
import { useAppStore } from "@/ui/app-store";
import { Pager } from "@/ui/community/list/pager";
import { EmptyView, LoadingView, ResultList } from "@/ui/community/list/results";
import { INITIAL_FILTER } from "@/ui/community/list/search";
import { AppButton } from "@/ui/kit/controls/app-button";
import { TeamPlazaCard, TeamPlazaMineCard } from "./cards";
import { TeamPlazaFilters } from "./filters";
import { TeamPlazaListPanels } from "./list-panels";
import { installedPlazaVersions, teamInstallAction } from "./rules";
import { useTeamPlazaStyles } from "./styles";
import { type PlazaList, usePlazaList } from "./use-list";
import { usePlazaOperations } from "./use-operations";

interface TeamPlazaListProps {
  /** The author's own publications instead of the public list. */
  readonly mine: boolean;
  readonly onEdit: (team: AgentTeamMarketplaceSummary) => void;
  readonly onPublish: () => void;
}

const STATUS_WORDS = { idle: "智能体团队广场", loading: "正在读取团队…", unit: "个团队" };

export function TeamPlazaList({ mine, onEdit, onPublish }: TeamPlazaListProps) {
  const pending = useAppStore((app) => app.agentTeamPlazaPending);
  const versions = installedPlazaVersions(useAppStore((app) => app.agentTeamCatalog));
  const list = usePlazaList(mine);
  const operations = usePlazaOperations(list, mine);
  const [filter, setFilter] = useState<AgentTeamMarketplaceListFilter>(INITIAL_FILTER);
  const { page, loading } = list;

  const search = () =>
    void list.load({ ...filter, query: filter.query?.trim() || undefined, page: 1 });
  const renderCard = (item: AgentTeamMarketplaceSummary) => {
    const card = { item, pending, onDetail: () => void operations.openDetail(item) };
    return mine ? (
      <TeamPlazaMineCard
        {...card}
        onEnable={(enabled) => void operations.setEnabled(item, enabled)}
        onEdit={() => onEdit(item)}
        onDelete={() => operations.askDelete(item)}
      />
    ) : (
      <TeamPlazaCard
        {...card}
        install={teamInstallAction(item, versions, operations.installingId === item.id)}
        onLike={() => void operations.like(item)}
        onInstall={() => void operations.install(item)}
      />
    );
  };

  return (
    <>
      <ResultList
        state={list}
        words={STATUS_WORDS}
        keyOf={({ id }) => id}
        renderItem={renderCard}
        onRefresh={() => list.reload()}
        header={
          mine ? (
            <MineHeading />
          ) : (
            <TeamPlazaFilters
              filter={filter}
              pending={loading}
              onChange={setFilter}
              onSearch={search}
            />
          )
        }
        empty={<NoTeams list={list} mine={mine} onPublish={onPublish} />}
        footer={
          page && page.totalPages > 1 ? (
            <Pager
              page={page}
              text={`第 ${page.page} / ${page.totalPages} 页，共 ${page.total} 个`}
              loading={loading}
              onPage={list.reload}
            />
          ) : null
        }
      />
      <TeamPlazaListPanels operations={operations} versions={versions} />
    </>
  );
}

function MineHeading() {
  const styles = useTeamPlazaStyles();
  return (
    <View style={styles.field}>
      <Text role="heading" style={styles.title}>
        我的发布
      </Text>
      <Text style={styles.muted}>
        审核通过并启用后才会出现在广场；更新版本会重新进入审核。删除后服务端保留约 10 天。
      </Text>
    </View>
  );
}

interface NoTeamsProps extends Omit<TeamPlazaListProps, "onEdit"> {
  readonly list: PlazaList;
}

function NoTeams({ list, mine, onPublish }: NoTeamsProps) {
  if (list.loading) return <LoadingView text={mine ? "正在读取我的发布…" : STATUS_WORDS.loading} />;
  if (list.error && list.page === null) {
    return (
      <EmptyView title="团队加载失败" text={list.error.message}>
        <AppButton label="重新加载" tone="secondary" onPress={() => list.reload(1)} />
      </EmptyView>
    );
  }
  if (!mine) return <EmptyView title="没有匹配的团队" text="换个关键词或写作类型试试。" />;
  return (
    <EmptyView title="还没有发布过团队" text="把本地智能体团队整体分享给其他作者。">
      <AppButton label="发布第一个团队" onPress={onPublish} />
    </EmptyView>
  );
}
