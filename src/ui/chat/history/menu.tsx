/*
 * Shows a panel with one row per conversation, and over it at most one further layer: a row's
 * action menu or the dialog that confirms a deletion. A row's button opens the menu, the menu's
 * entry leads to the dialog, and confirming there runs `onDelete`. One state value holds the
 * current layer with its item, so each step replaces the layer before. While a deletion is
 * pending, the rows are locked and the close controls do nothing.
 */
import { useState } from "react";
import { FlatList, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import type { Conversation } from "@/domain/conversation/conversation";
import { SheetHeader } from "@/ui/chat/sheets/sheet";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import type { Frame } from "@/ui/kit/frame-in-window";
import { ModalBackdrop } from "@/ui/kit/modals/backdrop";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalWindow } from "@/ui/kit/modals/window";
import { radii, shadows, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { WorkspaceTreeActionMenu } from "@/ui/workspace/projects/tree-action-menu";
import { ConversationDeleteDialog } from "./delete-dialog";
import { type ConversationHistoryItem, createConversationHistoryItems } from "./items";
import type { ReadExcerpt } from "./read-item";
import { ConversationHistoryRow } from "./row";

interface ConversationHistoryMenuProps {
  readonly conversation: Conversation;
  /** Nothing can be opened or deleted; the menu can still be closed. */
  readonly disabled: boolean;
  /** Why nothing can be opened, if that takes longer than a moment. */
  readonly isRunning: boolean;
  /**
   * Called by a row whose session is still unread. A rejection shows the row as unreadable; null
   * leaves its placeholder.
   */
  readonly readExcerpt: ReadExcerpt;
  /**
   * Passed straight to the rows. The menu doesn't close itself afterwards, so that is up to its
   * owner.
   */
  readonly onSelect: (sessionId: string) => void;
  /** Resolves to true when the session was deleted. */
  readonly onDelete: (sessionId: string) => Promise<boolean>;
  readonly onClose: () => void;
}

/**
 * The layer over the panel. It keeps the item as the row showed it, with the lines read by then,
 * so the dialog doesn't fall back to the placeholder title.
 */
type Action = { readonly item: ConversationHistoryItem } & (
  | { readonly kind: "menu"; readonly anchor: Frame }
  | { readonly kind: "confirm" }
);

const TITLE = "历史对话";
const CLOSE_LABEL = "关闭历史对话";
/**
 * With a single entry, `onAction` opens the dialog without looking at which action was chosen. A
 * second entry needs a branch there.
 */
const ROW_ACTIONS = [{ action: "delete", icon: "trash", label: "删除对话", danger: true }] as const;

/** The conversations of a work, in a panel under the header. Open while mounted. */
export function ConversationHistoryMenu({
  conversation,
  disabled,
  isRunning,
  readExcerpt,
  onSelect,
  onDelete,
  onClose,
}: ConversationHistoryMenuProps) {
  const styles = useStyles();
  const bounds = usePanelBounds();
  const [action, setAction] = useState<Action | null>(null);
  const [pending, setPending] = useState(false);
  const items = createConversationHistoryItems(conversation);
  const locked = disabled || pending;

  // Each call takes away one layer: from the dialog, the first returns to the panel and the second
  // calls `onClose`. A pending deletion keeps its dialog until the outcome is known.
  const closeTopLayer = () => {
    if (pending) return;
    if (action) setAction(null);
    else onClose();
  };
  const confirmDelete = async (sessionId: string) => {
    if (locked) return;
    setPending(true);
    // `finally` unlocks the menu after a rejection too. The dialog closes only on true; after
    // false it stays open for another try.
    if (await onDelete(sessionId).finally(() => setPending(false))) setAction(null);
  };

  return (
    <ModalWindow label={TITLE} onClose={closeTopLayer}>
      <ModalBackdrop dimmed label={CLOSE_LABEL} onPress={closeTopLayer} />
      <View style={[styles.panel, bounds]}>
        <SheetHeader
          title={TITLE}
          subtitle={`${items.length} 个对话${isRunning ? " · 智能体运行中，结束后可打开" : ""}`}
          closeLabel={CLOSE_LABEL}
          onClose={closeTopLayer}
        />
        <FlatList
          data={items}
          renderItem={({ item }) => (
            <ConversationHistoryRow
              item={item}
              disabled={locked}
              readExcerpt={readExcerpt}
              onSelect={onSelect}
              onMore={(of, anchor) => setAction({ kind: "menu", item: of, anchor })}
            />
          )}
          windowSize={5} // in screens; each row reads files, and the conversation that is opened waits for them
          ListEmptyComponent={EmptyHistory}
          showsVerticalScrollIndicator={false}
          style={styles.list}
          contentContainerStyle={styles.rows}
        />
        <DoubleTapGuard />
      </View>
      {action?.kind === "menu" && (
        <WorkspaceTreeActionMenu
          anchor={action.anchor}
          options={ROW_ACTIONS}
          label={`${action.item.title}对话操作`}
          closeLabel="关闭对话操作菜单"
          disabled={locked}
          onAction={() => setAction({ kind: "confirm", item: action.item })}
          onClose={closeTopLayer}
        />
      )}
      {action?.kind === "confirm" && (
        <ConversationDeleteDialog
          item={action.item}
          disabled={locked}
          pending={pending}
          onConfirm={() => confirmDelete(action.item.id)}
          onClose={closeTopLayer}
        />
      )}
    </ModalWindow>
  );
}

function usePanelBounds() {
  const window = useWindowDimensions();
  const insets = useSafeAreaInsets();
  // An inset of 24 puts the panel at 76.
  const top = insets.top + 52;
  // With that top, a window 640 high leaves 564, less the bottom inset and the margin. One 280
  // high leaves 204 at most, so the floor of 220 applies.
  return {
    top,
    width: Math.min(340, window.width - spacing.xl),
    maxHeight: Math.max(220, window.height - top - insets.bottom - spacing.md),
  };
}

function EmptyHistory() {
  const { colors } = useTheme();
  const styles = useStyles();
  return (
    <View style={styles.empty}>
      <AppIcon name="history" size={24} color={colors.faint} />
      <Text style={styles.emptyTitle}>还没有聊天记录</Text>
      <Text style={styles.emptyText}>发送消息后，记录会显示在这里。</Text>
    </View>
  );
}

/**
 * The panel has a maximum height but no height of its own: `flexGrow: 0` lets it shrink around a
 * short list, and `overflow` clips the rows at its round corners.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    panel: {
      ...shadows.composer,
      position: "absolute",
      right: spacing.md,
      overflow: "hidden",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.canvas,
    },
    list: { flexGrow: 0 },
    rows: { padding: spacing.sm },
    empty: { minHeight: 180, alignItems: "center", justifyContent: "center", gap: spacing.sm },
    emptyTitle: { ...typography.caption, fontSize: 13, fontWeight: "600", color: colors.ink },
    emptyText: { ...typography.caption, fontWeight: "400", color: colors.faint },
  }),
);
