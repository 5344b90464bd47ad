/*
 * Lays out the sync choices as one group per kind of content. Item groups take their entries from
 * the drafted items but their issues from the status, so an unsaved choice shows immediately. The
 * conversation group gets ready-made entries and its own callback, because its choices are stored
 * in a separate list of keys.
 */
import { Text } from "react-native";
import type { SyncKind } from "@/domain/sync/item";
import type { SyncStatus } from "@/domain/sync/status";
import { useSyncStyles } from "@/ui/sync/styles";
import { READABLE_STORAGE_NOTE } from "@/ui/sync/texts";
import { conversationMessages, itemEntry, type ScopeEntry } from "./entries";
import { type SetIncluded, SyncContentGroup } from "./group";

interface SyncContentPanelProps {
  readonly status: SyncStatus;
  /** The status's items with the unsaved choices. */
  readonly items: SyncStatus["items"];
  /**
   * Must already reflect the unsaved conversation choices; the panel passes them on unchanged.
   */
  readonly conversations: readonly ScopeEntry[];
  readonly pending: boolean;
  readonly onToggleMany: SetIncluded;
  readonly onToggleConversations: SetIncluded;
}

/** The choice of what this device syncs. */
export function SyncContentPanel({
  status,
  items,
  conversations,
  pending,
  onToggleMany,
  onToggleConversations,
}: SyncContentPanelProps) {
  const styles = useSyncStyles();
  // Builds the props that the item groups share, ready to spread. An item whose kind is named in
  // none of the calls below appears in no group. The conversation group is left out altogether
  // when the status has no conversations, which differs from having the group with no entries.
  const itemsOf = (...kinds: SyncKind[]) => ({
    entries: items
      .filter(({ kind }) => kinds.includes(kind))
      .map((item) => itemEntry(item, status.issues)),
    pending,
    onToggleMany,
  });
  return (
    <>
      <Text role="heading" style={styles.heading}>
        同步内容
      </Text>
      <Text style={styles.muted}>
        按创作空间、对话记录、技能库、素材库和模型配置分组管理，可整组全选，也可收起分组。关闭只暂停本机同步，不删除任何内容。作品绑定的技能库和素材库也需要加入。
      </Text>
      <Text style={styles.muted}>{READABLE_STORAGE_NOTE}</Text>
      <SyncContentGroup title="创作空间" {...itemsOf("book", "long-book")} />
      {status.conversations && (
        <SyncContentGroup
          title="对话记录"
          note="同步创作空间里各作品的智能体历史对话，包括思考过程、工具与提案摘要，默认关闭。附件正文和图片不同步；另一台设备上待审核的提案在这里只能查看。作品本身需要参与同步。"
          messages={conversationMessages(status)}
          entries={conversations}
          pending={pending}
          onToggleMany={onToggleConversations}
        />
      )}
      <SyncContentGroup title="技能库" {...itemsOf("skill-library", "skill-group")} />
      <SyncContentGroup title="素材库" {...itemsOf("material-library", "material-group")} />
      <SyncContentGroup
        title="模型配置"
        note="同步自定义模型的名称、接口地址和 API Key，默认模型不会同步。Key 以明文保存在你自己的网盘里，请只使用自己的网盘。"
        {...itemsOf("model-config")}
      />
    </>
  );
}
