/*
 * Shows the search bar above the text, with a second row for replacing when that panel is chosen.
 * It keeps no search state: the query, replacement and result label come from `tools`, and each
 * key press or button goes back there as a call. Locking stops the replacing half only, so a
 * read-only text can still be searched.
 */
import { useEffect, useRef } from "react";
import { StyleSheet, Text, type TextInput, View } from "react-native";
import type { EditorTools } from "@/ui/editor/tools/use-editor-tools";
import { AppButton } from "@/ui/kit/controls/app-button";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { SearchField } from "./search-field";

interface EditorFindPanelProps {
  readonly tools: EditorTools;
  /** The text can be searched, and not changed. */
  readonly locked: boolean;
}

/**
 * Enter in the query field does the same as the "next" button, and Enter in the replacement field
 * the same as "replace current". The replacement field is not editable while locked, which keeps
 * Enter from getting round the disabled buttons.
 */
export function EditorFindPanel({ tools, locked }: EditorFindPanelProps) {
  const styles = useStyles();
  // Attached to the query field only, so switching to "replace" also puts the caret there. The
  // panel stays mounted during that switch, which is why the effect below depends on `panel`
  // instead of relying on focus at mount.
  const queryRef = useRef<TextInput>(null);
  const { panel } = tools;
  // Any other value shows the search row alone.
  const canReplace = panel === "replace";

  // biome-ignore lint/correctness/useExhaustiveDependencies: refocus when the panel switches
  useEffect(() => queryRef.current?.focus(), [panel]);

  return (
    <View role="group" aria-label={canReplace ? "查找和替换" : "查找文字"} style={styles.panel}>
      <View style={styles.row}>
        <SearchField
          inputRef={queryRef}
          icon="search"
          label="查找文字"
          placeholder="查找"
          value={tools.query}
          onChangeText={tools.changeQuery}
          onSubmitEditing={() => tools.find(1)}
        />
        <View style={styles.actions}>
          <Text
            numberOfLines={1}
            aria-live="polite"
            aria-label={`匹配结果 ${tools.resultLabel}`}
            style={styles.result}
          >
            {tools.resultLabel}
          </Text>
          <View style={styles.action}>
            <IconButton
              icon="chevron-up"
              accessibilityLabel="查找上一个"
              onPress={() => tools.find(-1)}
            />
          </View>
          <View style={styles.action}>
            <IconButton
              icon="chevron-down"
              accessibilityLabel="查找下一个"
              onPress={() => tools.find(1)}
            />
          </View>
          <View style={styles.action}>
            <IconButton icon="close" accessibilityLabel="关闭查找" onPress={tools.closePanel} />
          </View>
        </View>
      </View>
      {canReplace && (
        <View style={styles.row}>
          <SearchField
            editable={!locked}
            icon="replace"
            label="替换为"
            placeholder="替换为"
            value={tools.replacement}
            onChangeText={tools.changeReplacement}
            onSubmitEditing={tools.replaceCurrent}
          />
          <View style={[styles.actions, styles.replaceActions]}>
            <AppButton
              compact
              tone="secondary"
              label="替换"
              accessibilityLabel="替换当前匹配"
              disabled={locked}
              onPress={tools.replaceCurrent}
            />
            <AppButton
              compact
              tone="secondary"
              label="全部"
              accessibilityLabel="全部替换"
              disabled={locked}
              onPress={tools.replaceAll}
            />
          </View>
        </View>
      )}
    </View>
  );
}

/**
 * Each row asks for 320, so the two stand side by side from 640 of inner width and wrap below
 * that; a lone row can still shrink under 320. Within a row the buttons drop below the field once
 * its minimum width no longer fits beside them. The result's minimum width and equally wide digits
 * keep the arrows from shifting as the numbers change.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    panel: {
      flexDirection: "row", // one row where it is wide enough for both
      flexWrap: "wrap",
      paddingLeft: spacing.lg,
      paddingRight: spacing.xs,
      paddingVertical: spacing.xxs,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
      backgroundColor: colors.surface,
    },
    row: {
      flexGrow: 1,
      flexShrink: 1,
      flexBasis: 320,
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      columnGap: spacing.xs,
    },
    actions: { flexDirection: "row", alignItems: "center" },
    replaceActions: {
      minHeight: control.minimumTouchTarget,
      gap: spacing.xs,
      paddingRight: spacing.xs,
    },
    action: {
      width: control.minimumTouchTarget,
      height: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
    },
    result: {
      ...typography.caption,
      minWidth: 40,
      textAlign: "right",
      color: colors.muted,
      fontVariant: ["tabular-nums"],
    },
  }),
);
