/*
 * Draws one option as a radio button or checkbox, with a toggle for its description if it has one.
 * The choice and the toggle are two pressable areas side by side, so opening the details does not
 * choose the option. The row keeps no state: whether it is checked or open comes from the parent,
 * and presses are reported back to it.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import type { AgentQuestionOption } from "@/domain/agent/questions/questions";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface QuestionOptionRowProps {
  readonly option: AgentQuestionOption;
  readonly role: "radio" | "checkbox";
  readonly checked: boolean;
  readonly disabled: boolean;
  /** Ignores presses without looking disabled. */
  readonly paused: boolean;
  /**
   * Open shows the whole description, closed its first line.
   */
  readonly detailsOpen: boolean;
  readonly onPress: () => void;
  readonly onToggleDetails: () => void;
}

/**
 * Also used for the description's indent. The label starts after the padding, these 18 points and
 * the gap; the description adds up the same three, so both begin at the same left edge.
 */
const INDICATOR_SIZE = 18;

export function QuestionOptionRow({
  option,
  role,
  checked,
  disabled,
  paused,
  detailsOpen,
  onPress,
  onToggleDetails,
}: QuestionOptionRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // A description of nothing but spaces counts as none, and then both the toggle and the text
  // below are left out.
  const hasDetails = option.description.trim() !== "";
  // Names what a press will do, not the present state, and serves both the visible label and the
  // accessible name.
  const toggle = detailsOpen ? "收起" : "展开";
  // The disabled style comes last, so its colours win over the checked ones, while the dot still
  // shows what was chosen. Pausing blocks the press as well but leaves the colours alone. The
  // toggle ignores both flags, so the details can still be read after the options are locked. When
  // open, `numberOfLines` is left out altogether, which lifts the limit.
  return (
    <View style={[styles.row, checked && styles.checked, disabled && styles.disabled]}>
      <View style={styles.line}>
        <Pressable
          role={role}
          aria-label={option.label}
          aria-checked={checked}
          disabled={disabled || paused}
          onPress={onPress}
          style={({ pressed }) => [styles.choice, pressed && styles.pressed]}
        >
          <View
            style={[
              styles.indicator,
              role === "checkbox" && styles.box,
              checked && styles.checkedIndicator,
            ]}
          >
            {checked && <View style={styles.dot} />}
          </View>
          <Text style={styles.label}>{option.label}</Text>
        </Pressable>
        {hasDetails && (
          <Pressable
            role="button"
            aria-label={`${toggle}${option.label}的详情`}
            aria-expanded={detailsOpen}
            onPress={onToggleDetails}
            style={({ pressed }) => [styles.toggle, pressed && styles.pressed]}
          >
            <Text style={styles.toggleLabel}>{`${toggle}详情`}</Text>
            <AppIcon
              name={detailsOpen ? "chevron-up" : "chevron-down"}
              size={14}
              color={colors.muted}
            />
          </Pressable>
        )}
      </View>
      {hasDetails && (
        <Text {...(!detailsOpen && { numberOfLines: 1 })} style={styles.description}>
          {option.description}
        </Text>
      )}
    </View>
  );
}

/**
 * The border is equally wide in every state and changes just its colour, so choosing an option
 * does not shift the layout. Clipping the row keeps the pressed background inside the rounded
 * corners. `box` replaces the round corners of the indicator and so must come after it in the
 * style list.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      overflow: "hidden",
      borderWidth: 1,
      borderColor: colors.borderSoft,
      borderRadius: radii.sm,
    },
    checked: { borderColor: colors.border, backgroundColor: colors.surfaceSelected },
    disabled: { borderColor: colors.borderSoft, backgroundColor: colors.surfaceMuted },
    pressed: { backgroundColor: colors.surfaceHover },
    line: { flexDirection: "row" },
    choice: {
      flex: 1,
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xxs,
    },
    indicator: {
      width: INDICATOR_SIZE,
      height: INDICATOR_SIZE,
      alignItems: "center",
      justifyContent: "center",
      borderWidth: 1,
      borderColor: colors.faint,
      borderRadius: radii.round,
    },
    box: { borderRadius: radii.xs },
    checkedIndicator: { borderColor: colors.primary },
    dot: { width: 8, height: 8, borderRadius: radii.round, backgroundColor: colors.primary },
    label: { ...typography.caption, flexShrink: 1, color: colors.ink },
    toggle: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: 2,
      paddingHorizontal: spacing.sm,
    },
    toggleLabel: { ...typography.composerControl, color: colors.muted },
    description: {
      ...typography.caption,
      marginLeft: INDICATOR_SIZE + spacing.sm,
      marginBottom: spacing.sm,
      paddingHorizontal: spacing.md,
      fontWeight: "400",
      color: colors.muted,
    },
  }),
);
