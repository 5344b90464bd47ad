/*
 * Draws one conversation as a row with two separate buttons: the wide part opens it, the small one
 * asks for its action menu. What the list hands in may be a placeholder; the row has its lines
 * read once it appears and then shows the result instead. `disabled` locks both buttons but not
 * the reading.
 */
import { useRef } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { currentItemProps } from "@/ui/kit/controls/selection-props";
import { type Frame, frameInWindow } from "@/ui/kit/frame-in-window";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { type ConversationHistoryItem, historyTimeLabel } from "./items";
import { type ReadExcerpt, useReadItem } from "./read-item";

interface ConversationHistoryRowProps {
  readonly item: ConversationHistoryItem;
  readonly disabled: boolean;
  readonly readExcerpt: ReadExcerpt;
  readonly onSelect: (sessionId: string) => void;
  /**
   * Gets the item with its lines as far as they are read, and the button's place in the window, to
   * which the menu is anchored.
   */
  readonly onMore: (item: ConversationHistoryItem, anchor: Frame) => void;
}

export function ConversationHistoryRow({
  item: listed,
  disabled,
  readExcerpt,
  onSelect,
  onMore,
}: ConversationHistoryRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Everything below uses this item, since `listed` may still have the placeholder title. A
  // placeholder carries the session's real id, so the row can be opened before its lines are read.
  const item = useReadItem(listed, readExcerpt);
  const moreRef = useRef<View>(null);
  return (
    <View style={[styles.row, item.current && styles.current]}>
      <Pressable
        role="button"
        aria-label={`打开对话：${item.title}`}
        {...currentItemProps(item.current)}
        disabled={disabled}
        onPress={() => onSelect(item.id)}
        style={({ pressed }) => [styles.open, pressed && styles.pressed]}
      >
        <View style={styles.tile}>
          <AppIcon name="message" size={17} color={colors.muted} />
        </View>
        <View style={styles.texts}>
          <View style={styles.titleLine}>
            <Text numberOfLines={1} style={styles.title}>
              {item.title}
            </Text>
            {item.current && <Text style={styles.detail}>当前</Text>}
          </View>
          <Text numberOfLines={2} style={styles.detail}>
            {item.preview || "等待 AI 回复"}
          </Text>
          <Text style={styles.time}>{historyTimeLabel(item.updatedAt) || "\u00a0"}</Text>
        </View>
      </Pressable>
      <IconButton
        ref={moreRef}
        icon="more"
        accessibilityLabel={`对话操作：${item.title}`}
        disabled={disabled}
        onPress={async () => {
          // Measured at each press, because the row moves as the list scrolls. The ref is null
          // once the button is gone, and then no menu opens.
          if (moreRef.current) onMore(item, await frameInWindow(moreRef.current));
        }}
      />
    </View>
  );
}

/**
 * `minWidth: 0` lets long texts shrink and be cut instead of pushing the button out. The
 * non-breaking space in the time's place keeps that line's height while there is no readable time,
 * so the row doesn't lose a line.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: { flexDirection: "row", alignItems: "center", paddingRight: 6, borderRadius: radii.md },
    current: { backgroundColor: colors.surfaceSelected },
    open: {
      flex: 1,
      minHeight: 72,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      padding: spacing.sm,
      borderRadius: radii.md,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    tile: {
      width: 32,
      height: 32,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: 9,
      backgroundColor: colors.surfaceMuted,
    },
    texts: { flex: 1, minWidth: 0, gap: 2 },
    titleLine: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    title: { ...typography.caption, flex: 1, fontSize: 13, fontWeight: "600", color: colors.ink },
    detail: { ...typography.composerControl, color: colors.muted },
    time: { fontSize: 10, lineHeight: 14, color: colors.faint },
  }),
);
