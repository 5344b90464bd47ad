/*
 * A pressable row with a chevron that reports presses and shows whether its section is open. The
 * open state belongs to the caller, who also renders the section; the row itself remembers nothing
 * but whether it has the focus.
 */
import { type ReactNode, useState } from "react";
import { Pressable, StyleSheet, View } from "react-native";
import { control, radii, spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AppIcon } from "./app-icon";

interface AppDisclosureProps {
  readonly children: ReactNode;
  /**
   * Sets both the chevron's direction and what a screen reader announces.
   */
  readonly expanded: boolean;
  /**
   * A request to toggle: the row looks the same until the caller passes a new `expanded`.
   */
  readonly onPress: () => void;
  readonly accessibilityLabel: string;
  /** Only announced to screen readers; the row can still be toggled. */
  readonly busy?: boolean;
}

/** The row that opens and closes the section below it. */
export function AppDisclosure({
  children,
  expanded,
  onPress,
  accessibilityLabel,
  busy = false,
}: AppDisclosureProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Tracked by hand because the styles switch the browser's outline off; without it, keyboard
  // users would not see where they are.
  const [focused, setFocused] = useState(false);
  return (
    <Pressable
      role="button"
      aria-label={accessibilityLabel}
      aria-busy={busy}
      aria-expanded={expanded}
      onPress={onPress}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      style={({ pressed }) => [styles.row, pressed && styles.pressed, focused && styles.focused]}
    >
      <View style={styles.content}>{children}</View>
      <AppIcon name={expanded ? "chevron-down" : "chevron-right"} size={16} color={colors.muted} />
    </Pressable>
  );
}

/**
 * The border is there all the time, transparent until focused, so that gaining the focus does not
 * shift the content. Pressing changes the background instead, so both states can show at once.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      padding: spacing.md,
      borderWidth: 1,
      borderColor: "transparent",
      borderRadius: radii.sm,
      outlineWidth: 0, // the border shows the focus
      outlineStyle: "solid", // the browser's default outline ignores the width
    },
    pressed: { backgroundColor: colors.surfaceHover },
    focused: { borderColor: colors.primary },
    content: { flex: 1, minWidth: 0 },
  }),
);
