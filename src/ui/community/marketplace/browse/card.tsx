/*
 * Draws one publication as a card with its type, title, overview, owner, version and counts, and a
 * row of buttons. The author's own list gets edit, enable and delete buttons and a status line;
 * the public list gets download and like. The card calls no store action: each button reports to a
 * callback from the parent, which runs the action and passes the changed item back in.
 */
import { Text, View } from "react-native";
import type { MarketplaceContentSummary } from "@/domain/community/marketplace/content";
import {
  classLabel,
  contentLabels,
  dotted,
  localDateTime,
  ownerLabel,
  statusLabels,
} from "@/ui/community/labels";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";

interface ContentCardProps {
  readonly item: MarketplaceContentSummary;
  readonly mine: boolean;
  readonly pending: boolean;
  readonly onDetail: () => void;
  readonly onDownload: () => void;
  readonly onLike: () => void;
  readonly onEdit: () => void;
  readonly onEnable: () => void;
  readonly onDelete: () => void;
}

/**
 * The rest parameter gathers the six callbacks under `on`, so they read as `on.onEdit` and the
 * like.
 */
export function MarketplaceContentCard({ item, mine, pending, ...on }: ContentCardProps) {
  const styles = useMarketplaceStyles();
  const { title, kind, libraryType, likedByMe } = item;
  // A deleted publication can still be listed. Its details, edit, enable and delete buttons are
  // blocked, while download and like depend on `pending` alone.
  const unavailable = pending || item.status === "deleted";
  // Four buttons don't fit in one row, and "删除发布" alone in the second would be the largest.
  const style = mine ? styles.half : styles.fill;
  // Spread first into the buttons, so that a later prop replaces one of these: the delete button
  // keeps the disabled state and the style, but has the tone "danger".
  const secondary = { tone: "secondary", disabled: unavailable, style } as const;
  return (
    <View role="group" aria-label={title} style={styles.card}>
      <Text style={styles.small}>
        {dotted(contentLabels[item.contentType], classLabel({ kind, libraryType }))}
      </Text>
      <Text style={styles.title}>{title}</Text>
      <Text numberOfLines={3} style={styles.text}>
        {item.overview || "暂无简介"}
      </Text>
      <Text style={styles.small}>
        {dotted(ownerLabel(item), `v${item.version}`, `${item.itemCount} 条技能`)}
      </Text>
      <Text style={styles.small}>
        {dotted(`${item.downloadCount} 次下载`, `${item.likeCount} 个赞`, likedByMe && "已点赞")}
      </Text>
      {mine && <Text style={styles.muted}>{publicationStatus(item)}</Text>}
      <View style={styles.row}>
        <AppButton
          {...secondary}
          label="查看详情"
          accessibilityLabel={`查看${title}详情`}
          onPress={on.onDetail}
        />
        {mine ? (
          <>
            <AppButton {...secondary} label="修改" onPress={on.onEdit} />
            <AppButton
              {...secondary}
              label={item.enabled ? "停用" : "启用"}
              onPress={on.onEnable}
            />
            <AppButton {...secondary} label="删除发布" tone="danger" onPress={on.onDelete} />
          </>
        ) : (
          <>
            <AppButton
              label="下载"
              icon="download"
              disabled={pending}
              style={styles.fill}
              onPress={on.onDownload}
            />
            <AppButton
              label={likedByMe ? "取消点赞" : "点赞"}
              tone="ghost"
              disabled={pending}
              onPress={on.onLike}
            />
          </>
        )}
      </View>
    </View>
  );
}

/**
 * The review status and the author's switch are independent, so both are shown: a pending item
 * that is enabled reads “待审核 · 已启用”.
 */
function publicationStatus({ status, enabled, purgeAt }: MarketplaceContentSummary): string {
  // Unless the item is deleted and has a purge time, this is a falsy value, which `dotted` drops.
  const keptUntil = status === "deleted" && purgeAt && `保留至 ${localDateTime(purgeAt)}`;
  return dotted(statusLabels[status], enabled ? "已启用" : "已停用", keptUntil);
}
