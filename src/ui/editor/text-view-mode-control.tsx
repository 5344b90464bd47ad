import { Pressable, StyleSheet, Text, View } from "react-native";
import { TouchMargin } from "@/ui/kit/controls/touch-margin";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { TextViewMode } from "./use-text-view-mode";

interface TextViewModeControlProps {
  readonly value: TextViewMode;
  readonly onChange: (mode: TextViewMode) => void;
  readonly accessibilityLabel: string;
  readonly role?: "tablist" | "radiogroup";
  /** The smaller look for a toolbar. */
  readonly compact?: boolean;
  readonly disabled?: boolean;
  /** Ignores presses without looking disabled. */
  readonly busy?: boolean;
}

const OPTIONS = [
  { value: "edit", label: "编辑" },
  { value: "preview", label: "预览" },
] as const;
const TOUCH_MARGIN = 6;

export function TextViewModeControl({
  value,
  onChange,
  accessibilityLabel,
  role = "tablist",
  compact = false,
  disabled = false,
  busy = false,
}: TextViewModeControlProps) {
  const styles = useStyles();
  const inert = disabled || busy;
  return (
    <View role={role} aria-label={accessibilityLabel} style={compact ? styles.bar : styles.group}>
      {OPTIONS.map((option) => {
        const isChosen = option.value === value;
        const state =
          role === "radiogroup" ? { "aria-checked": isChosen } : { "aria-selected": isChosen };
        return (
          <Pressable
            key={option.value}
            role={role === "radiogroup" ? "radio" : "tab"}
            aria-label={option.label}
            aria-busy={busy}
            {...state}
            disabled={inert}
            hitSlop={compact ? TOUCH_MARGIN : 0}
            onPress={() => {
              if (!isChosen) onChange(option.value);
            }}
            style={({ pressed }) => [
              compact ? styles.barOption : styles.option,
              !compact && isChosen && styles.optionChosen,
              pressed && !inert && styles.optionPressed,
              disabled && styles.optionDisabled,
            ]}
          >
            {compact && <TouchMargin by={TOUCH_MARGIN} />}
            <View style={compact && isChosen && styles.pill}>
              <Text numberOfLines={1} style={[styles.label, isChosen && styles.labelChosen]}>
                {option.label}
              </Text>
            </View>
          </Pressable>
        );
      })}
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    bar: { flexDirection: "row" },
    barOption: {
      height: control.iconButton,
      minWidth: 40,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.xs,
    },
    pill: {
      marginHorizontal: -spacing.xxs,
      paddingHorizontal: spacing.xs,
      paddingVertical: 3,
      borderRadius: radii.xs,
      backgroundColor: colors.surfaceMuted,
    },
    group: {
      flexDirection: "row",
      padding: 2,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
    },
    option: {
      flex: 1,
      minWidth: control.minimumTouchTarget,
      minHeight: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.sm,
    },
    optionChosen: { backgroundColor: colors.canvas },
    optionPressed: { backgroundColor: colors.surfaceHover },
    optionDisabled: { backgroundColor: colors.surfaceSelected },
    label: { ...typography.caption, color: colors.muted },
    labelChosen: { color: colors.ink, fontWeight: "600" },
  }),
);
