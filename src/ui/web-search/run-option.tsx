/*
 * Renders the web search switch of a conversation, with a line of text below it when there is a
 * reason to give for its being locked. It keeps no state of its own: the value and the conditions
 * come in as props, and a new value goes straight out through `onChange`. The constants at the top
 * of the component turn those conditions into a disabled state and one hint, which both the screen
 * reader text and the visible line use.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { WEB_SEARCH_UNAVAILABLE_HINT } from "@/application/web-search/state";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { SwitchRow } from "@/ui/kit/controls/switch-row";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

export interface WebSearchRunOptionProps {
  readonly value: boolean;
  /**
   * While this is false the switch is locked at once, but the reason is held back until `settled`
   * is true.
   */
  readonly usable: boolean;
  /** The settings have been loaded, or have failed to load. */
  readonly settled: boolean;
  readonly busy: boolean;
  readonly onChange: (enabled: boolean) => void;
  /**
   * The link to the settings needs this callback and the unavailable state; the hint for a run in
   * progress comes without a link.
   */
  readonly onOpenSettings?: (() => void) | undefined;
}

/** The conversation's switch, with the reason when it can't be changed. */
export function WebSearchRunOption(props: WebSearchRunOptionProps) {
  const { value, usable, settled, busy, onChange, onOpenSettings } = props;
  const { colors } = useTheme();
  const styles = useStyles();
  const disabled = busy || !usable;
  const unavailable = settled && !usable;
  const busyHint = busy ? "生成过程中不能切换联网" : undefined;
  // Being unavailable wins over being busy: with `settled` and `busy` true and `usable` false, the
  // unavailable hint shows. With `settled` and `busy` both false and `usable` false, the result is
  // undefined, so the switch is locked without a visible line.
  const hint = unavailable ? WEB_SEARCH_UNAVAILABLE_HINT : busyHint;
  return (
    <>
      <SwitchRow
        accessibilityLabel="联网"
        accessibilityHint={hint ?? "为当前对话开启或关闭联网搜索"}
        value={value}
        disabled={disabled}
        onChange={onChange}
        style={styles.row}
      >
        <AppIcon name="globe" size={16} color={disabled ? colors.faint : colors.muted} />
        <Text style={[styles.label, disabled && styles.disabledLabel]}>联网</Text>
      </SwitchRow>
      {hint !== undefined && (
        <View style={styles.hintRow}>
          <Text style={styles.hint}>{hint}</Text>
          {unavailable && onOpenSettings && (
            <Pressable
              role="link"
              aria-label="前往联网搜索设置"
              hitSlop={spacing.sm}
              onPress={onOpenSettings}
              style={styles.link}
            >
              <Text style={styles.linkLabel}>前往设置</Text>
            </Pressable>
          )}
        </View>
      )}
    </>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: { minHeight: 46, paddingHorizontal: spacing.sm },
    label: { ...typography.body, flex: 1, fontSize: 13, color: colors.ink },
    disabledLabel: { color: colors.faint },
    hintRow: {
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.sm,
      paddingBottom: spacing.xxs,
    },
    hint: { ...typography.caption, flex: 1, color: colors.muted },
    link: { minHeight: control.minimumTouchTarget, justifyContent: "center" },
    linkLabel: {
      ...typography.caption,
      fontWeight: "600",
      textDecorationLine: "underline",
      color: colors.primary,
    },
  }),
);
