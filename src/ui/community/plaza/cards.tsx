import { Text, View } from "react-native";
import type { AgentTeamMarketplaceSummary } from "@/domain/community/plaza/records";
import { dotted, localDateTime, ownerLabel, statusLabels } from "@/ui/community/labels";
import { AppButton } from "@/ui/kit/controls/app-button";
import { teamTypeLabels } from "@/ui/teams/settings/card";
import { TeamEnableToggle } from "@/ui/teams/settings/enable-toggle";
import { Badges } from "./badges";
import { likeAction, likeLabel, overviewText } from "./labels";
import type { TeamInstallAction } from "./rules";
import { useTeamPlazaStyles } from "./styles";

interface CardProps {
  readonly item: AgentTeamMarketplaceSummary;
  readonly pending: boolean;
  readonly onDetail: () => void;
}

interface PublicCardProps extends CardProps {
  readonly install: TeamInstallAction;
  readonly onLike: () => void;
  readonly onInstall: () => void;
}

interface MineCardProps extends CardProps {
  readonly onEnable: (enabled: boolean) => void;
  readonly onEdit: () => void;
  readonly onDelete: () => void;
}

export function TeamPlazaCard({ install, onLike, onInstall, ...card }: PublicCardProps) {
  const { item, pending } = card;
  const styles = useTeamPlazaStyles();
  return (
    <View style={styles.card}>
      <CardHeading item={item} badge={`${item.memberCount} 名成员`} />
      <Text numberOfLines={2} style={styles.muted}>
        {overviewText(item)}
      </Text>
      <Text style={styles.small}>
        {dotted(ownerLabel(item), `v${item.version}`, `${item.downloadCount} 次下载`)}
      </Text>
      <View style={styles.row}>
        <AppButton
          label={likeLabel(item)}
          accessibilityLabel={likeAction(item) + item.title}
          tone="ghost"
          selected={item.likedByMe}
          disabled={pending}
          onPress={onLike}
        />
        <DetailButton {...card} />
        <AppButton
          label={install.label}
          accessibilityLabel={install.label + item.title}
          icon="download"
          disabled={install.disabled}
          busy={pending}
          style={styles.fill}
          onPress={onInstall}
        />
      </View>
    </View>
  );
}

export function TeamPlazaMineCard({ onEnable, onEdit, onDelete, ...card }: MineCardProps) {
  const { item, pending } = card;
  const styles = useTeamPlazaStyles();
  return (
    <View style={styles.card}>
      <CardHeading item={item} badge={statusLabels[item.status]} />
      <Text style={styles.small}>{publicationLine(item)}</Text>
      {item.status !== "deleted" && (
        <>
          <View style={styles.line}>
            <Text style={[styles.muted, styles.flex]}>在广场显示</Text>
            <TeamEnableToggle
              label={`${item.title}在广场显示`}
              value={item.enabled}
              busy={pending}
              onChange={onEnable}
            />
          </View>
          <View style={styles.row}>
            <DetailButton {...card} />
            <AppButton
              label="更新版本"
              tone="secondary"
              disabled={pending}
              style={styles.fill}
              onPress={onEdit}
            />
            <AppButton
              label="删除"
              accessibilityLabel={`删除发布${item.title}`}
              tone="danger"
              disabled={pending}
              style={styles.fill}
              onPress={onDelete}
            />
          </View>
        </>
      )}
    </View>
  );
}

function CardHeading({ item, badge }: Pick<CardProps, "item"> & { readonly badge: string }) {
  const styles = useTeamPlazaStyles();
  return (
    <>
      <Badges accent={teamTypeLabels[item.workspaceType]} labels={[badge]} />
      <Text numberOfLines={2} style={styles.title}>
        {item.title}
      </Text>
    </>
  );
}

function DetailButton({ item, pending, onDetail }: CardProps) {
  const styles = useTeamPlazaStyles();
  return (
    <AppButton
      label="详情"
      accessibilityLabel={`查看${item.title}详情`}
      tone="secondary"
      disabled={pending}
      style={styles.fill}
      onPress={onDetail}
    />
  );
}

function publicationLine(item: AgentTeamMarketplaceSummary): string {
  if (item.status === "deleted") {
    return item.purgeAt ? `保留至 ${localDateTime(item.purgeAt)}` : statusLabels.deleted;
  }
  const display = item.enabled ? "广场可见" : "未在广场显示";
  return dotted(`v${item.version}`, display, `${localDateTime(item.updatedAt)} 更新`);
}
