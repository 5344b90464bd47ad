/*
 * Shows the context usage in two forms that share the same measurement and labels: a ring that can
 * be pressed, and a row with a ring and text. The ring's button keeps its own open state and
 * mounts the detail sheet only while that is true; the row opens nothing. Both carry the full
 * spoken label, because the drawn ring is hidden from screen readers.
 */
import { useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { TouchMargin } from "@/ui/kit/controls/touch-margin";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import {
  contextUsageAccessibilityLabel,
  contextUsageStatusLabel,
  contextUsageTokenLabel,
} from "./labels";
import { ContextUsageRing } from "./ring";
import { ContextUsageSheet } from "./sheet";
import type { ContextUsage } from "./use-context-usage";

/** The ring in the composer's toolbar, which opens the details. */
export function ContextUsageIndicator({ usage }: { readonly usage: ContextUsage }) {
  const styles = useStyles();
  const [open, setOpen] = useState(false);
  // The button is only 28 wide, and the margin of 8 on its left and right brings the touch width
  // to 44. The sheet is a sibling of the button, so it lies outside the pressable area.
  return (
    <>
      <Pressable
        role="button"
        aria-label={contextUsageAccessibilityLabel(usage.measurement)}
        accessibilityHint="打开上下文详情"
        hitSlop={{ top: 5, bottom: 5, left: 8, right: 8 }}
        onPress={() => setOpen(true)}
        style={({ pressed }) => [styles.button, pressed && styles.pressed]}
      >
        <TouchMargin by={5} />
        <ContextUsageRing measurement={usage.measurement} />
      </Pressable>
      {open && <ContextUsageSheet usage={usage} onClose={() => setOpen(false)} />}
    </>
  );
}

/** The same as a row of the model sheet, for a toolbar that is too narrow. */
export function ContextUsageConfigRow({ usage }: { readonly usage: ContextUsage }) {
  const styles = useStyles();
  const { measurement } = usage;
  // Without a model the token label is null, and the filter below removes it so that no separator
  // is left hanging. With a model, both parts are shown.
  const values = [contextUsageStatusLabel(measurement), contextUsageTokenLabel(measurement)];
  // The row is a single element for screen readers, which read the full label in place of the
  // separate texts. That label also mentions an estimated window, which the visible text leaves
  // out.
  return (
    <View
      accessible
      role="group"
      aria-label={contextUsageAccessibilityLabel(measurement)}
      style={styles.row}
    >
      <ContextUsageRing measurement={measurement} />
      <Text style={styles.label}>上下文占用</Text>
      <Text style={[styles.value, measurement.state === "over-limit" && styles.overLimit]}>
        {values.filter(Boolean).join(" · ")}
      </Text>
    </View>
  );
}

/**
 * The row may wrap and has only a minimum height, so with large text the value can move to a
 * second line and the row grows with it.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    button: {
      width: 28,
      height: control.sendButton,
      alignItems: "center",
      justifyContent: "center",
    },
    pressed: { opacity: 0.64 },
    row: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      alignContent: "center",
      columnGap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.xxs,
    },
    label: { ...typography.caption, color: colors.ink },
    value: { ...typography.caption, flexShrink: 1, fontWeight: "400", color: colors.muted },
    overLimit: { color: colors.danger },
  }),
);
