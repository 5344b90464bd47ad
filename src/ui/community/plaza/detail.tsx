import { Text, View } from "react-native";
import type { AgentTeamMarketplaceDetail } from "@/domain/community/plaza/records";
import { dotted, ownerLabel } from "@/ui/community/labels";
import { AppButton } from "@/ui/kit/controls/app-button";
import { teamTypeLabels } from "@/ui/teams/settings/card";
import { Badges } from "./badges";
import { likeAction, likeLabel, overviewText } from "./labels";
import { TeamPlazaMemberList } from "./member-list";
import { isListedTeam, type TeamInstallAction } from "./rules";
import { useTeamPlazaStyles } from "./styles";

interface DetailProps {
  readonly detail: AgentTeamMarketplaceDetail;
  readonly install: TeamInstallAction;
  readonly pending: boolean;
  readonly onLike: () => void;
  readonly onInstall: () => void;
}

export function TeamPlazaDetail({ detail, install, pending, onLike, onInstall }: DetailProps) {
  const styles = useTeamPlazaStyles();
  const { parallelSubagents, teams } = detail.team;
  const staffed = teams.filter(({ subagents }) => subagents.length > 0);
  return (
    <View style={styles.column}>
      <Text style={styles.small}>
        {dotted(
          teamTypeLabels[detail.workspaceType],
          `v${detail.version}`,
          `作者 ${ownerLabel(detail)}`,
        )}
      </Text>
      <Text role="heading" style={styles.title}>
        {detail.title}
      </Text>
      <Text style={styles.text}>{overviewText(detail)}</Text>
      <Badges
        accent={`${detail.memberCount} 名成员`}
        labels={[
          parallelSubagents ? "子任务并行执行" : "子任务依次执行",
          `${detail.downloadCount} 次下载`,
        ]}
      />
      {staffed.map(({ parentAgentId, subagents }) => (
        <View key={parentAgentId} style={styles.field}>
          {staffed.length > 1 && <Text style={styles.small}>{`主智能体 · ${parentAgentId}`}</Text>}
          <TeamPlazaMemberList members={subagents} />
        </View>
      ))}
      {isListedTeam(detail) ? (
        <View style={styles.row}>
          <AppButton
            label={likeLabel(detail)}
            accessibilityLabel={likeAction(detail)}
            tone="secondary"
            selected={detail.likedByMe}
            disabled={pending}
            style={styles.grow}
            onPress={onLike}
          />
          <AppButton
            label={install.label}
            icon="download"
            disabled={install.disabled}
            busy={pending}
            style={styles.grow}
            onPress={onInstall}
          />
        </View>
      ) : (
        <Text style={styles.muted}>团队通过审核并在广场显示后，才能点赞和安装。</Text>
      )}
    </View>
  );
}
