/*
 * Shows undo, redo, find and replace as a labelled group of icon buttons behind a thin separator.
 * It keeps no state: `tools` decides what is enabled or selected, and presses go straight back to
 * it. Find and replace compare the same `tools.panel`, so at most one of them looks selected.
 */
import { StyleSheet, useWindowDimensions, View } from "react-native";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import type { EditorTools } from "./use-editor-tools";

interface EditorTextToolsProps {
  readonly tools: EditorTools;
  /** Disables find and replace; undo and redo follow `canUndo` and `canRedo`. */
  readonly disabled: boolean;
}

export function EditorTextTools({ tools, disabled }: EditorTextToolsProps) {
  const { colors } = useTheme();
  // On a narrow phone, a long count and a failed save need the rest of the bar.
  const gap = useWindowDimensions().width >= 400 ? spacing.sm : 0;
  // The row and its buttons get the same `gap`, so they tighten together: 0 at a width of 399,
  // `spacing.sm` at 400.
  return (
    <View role="group" aria-label="文本操作" style={[styles.group, { gap }]}>
      <View style={[styles.separator, { backgroundColor: colors.border }]} />
      <IconButton
        compact
        gap={gap}
        icon="undo"
        accessibilityLabel="撤销"
        disabled={!tools.canUndo}
        onPress={tools.undo}
      />
      <IconButton
        compact
        gap={gap}
        icon="redo"
        accessibilityLabel="还原"
        disabled={!tools.canRedo}
        onPress={tools.redo}
      />
      <IconButton
        compact
        gap={gap}
        icon="search"
        accessibilityLabel="查找"
        disabled={disabled}
        selected={tools.panel === "find"}
        onPress={() => tools.togglePanel("find")}
      />
      <IconButton
        compact
        gap={gap}
        icon="replace"
        accessibilityLabel="替换"
        disabled={disabled}
        selected={tools.panel === "replace"}
        onPress={() => tools.togglePanel("replace")}
      />
    </View>
  );
}

/**
 * The separator has no content and the row centres its children instead of stretching them, so
 * without a fixed height it would be invisible.
 */
const styles = StyleSheet.create({
  group: { flexDirection: "row", alignItems: "center" },
  separator: {
    width: StyleSheet.hairlineWidth,
    height: 16,
    marginHorizontal: spacing.xxs,
  },
});
