/*
 * Draws two triggers side by side, each showing a present choice and asking for its picker when
 * pressed. The bar keeps no state: each record brings its own text, open state and handler, and
 * the caller decides what a press opens. `disabled` belongs to the bar and applies to both
 * triggers alike.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

export interface ContextTriggerRecord {
  readonly icon: IconName;
  /** The present choice. */
  readonly label: string;
  /** What is being chosen; only in the accessibility label. */
  readonly selectionName: string;
  /**
   * Reaches assistive technology through `aria-expanded`; the look of the trigger does not change
   * with it.
   */
  readonly expanded: boolean;
  readonly onPress: () => void;
}

interface ConversationContextBarProps {
  readonly primary: ContextTriggerRecord;
  readonly secondary: ContextTriggerRecord;
  readonly disabled: boolean;
}

/** The work and stage of a new conversation, in a bar tucked behind the composer's top edge. */
export function ConversationContextBar({
  primary,
  secondary,
  disabled,
}: ConversationContextBarProps) {
  const styles = useStyles();
  return (
    <View style={styles.bar}>
      <View style={styles.primary}>
        <ContextTrigger {...primary} disabled={disabled} />
      </View>
      <View style={styles.secondary}>
        <ContextTrigger {...secondary} disabled={disabled} />
      </View>
    </View>
  );
}

function ContextTrigger({
  icon,
  label,
  selectionName,
  expanded,
  disabled,
  onPress,
}: ContextTriggerRecord & { readonly disabled: boolean }) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Shared by the icon and the label. The chevron is faint in either state, so it does not tell
  // whether the trigger is enabled.
  const color = disabled ? colors.faint : colors.ink;
  return (
    <Pressable
      role="button"
      aria-label={`选择${selectionName}，当前为 ${label}`}
      aria-expanded={expanded}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.trigger, pressed && styles.pressed]}
    >
      <AppIcon name={icon} size={16} color={color} />
      <Text numberOfLines={1} style={[styles.label, { color }]}>
        {label}
      </Text>
      <AppIcon name="chevron-down" size={11} color={colors.faint} />
    </Pressable>
  );
}

/** How far the composer overlaps the bar. */
const COMPOSER_OVERLAP = 15;

/**
 * The negative margin draws what follows the bar up over its last 15 points, and the bottom
 * padding of 15 + 5 = 20 keeps the triggers 5 points clear of that edge. Both must follow the same
 * constant, or the composer would cover the triggers or leave a gap. The first trigger takes at
 * most 58% of the width and the second gets the rest, where `minWidth: 0` lets a long label be cut
 * to one line.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    bar: {
      minHeight: 58,
      flexDirection: "row",
      alignItems: "center",
      marginBottom: -COMPOSER_OVERLAP,
      paddingHorizontal: spacing.sm,
      paddingBottom: COMPOSER_OVERLAP + 5,
      borderTopLeftRadius: radii.composer,
      borderTopRightRadius: radii.composer,
      backgroundColor: colors.surfaceMuted,
    },
    primary: { maxWidth: "58%" },
    secondary: { flex: 1, minWidth: 0, alignItems: "flex-start" },
    trigger: {
      maxWidth: "100%",
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xs,
      paddingHorizontal: spacing.sm,
      borderRadius: radii.sm,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    label: { ...typography.caption, flexShrink: 1 },
  }),
);
