/*
 * Draws the pressable header of a collapsible block, and exports the margin, press style and
 * spoken label for use by other rows. The row keeps no open state of its own: it draws what
 * `expanded` says and passes the opposite value to `onToggle`, so the chevron and label change
 * once the parent hands the new value back.
 */
import { Pressable, StyleSheet } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { TouchMargin } from "@/ui/kit/controls/touch-margin";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { ConversationStatusIcon, type StatusIconKind } from "./status-icon";
import { ProcessingStatusText } from "./status-text";

interface ProcessSummaryProps {
  readonly label: string;
  /** What the row opens, for screen readers. */
  readonly opens?: string;
  readonly icon?: StatusIconKind;
  readonly expanded: boolean;
  readonly busy: boolean;
  readonly animate?: boolean;
  readonly onToggle: (expanded: boolean) => void;
}

/**
 * The row gives this one distance to both `hitSlop` and `TouchMargin`; changing just one of them
 * would make the two disagree.
 */
export const TOUCH_MARGIN = 5;
export const PRESSED = { opacity: 0.64 } as const;

/** The row that opens a work group, a stretch of thinking or a group of tool calls. */
export function ProcessSummary({
  label,
  opens = "",
  icon,
  expanded,
  busy,
  animate = false,
  onToggle,
}: ProcessSummaryProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  return (
    <Pressable
      role="button"
      aria-label={toggleLabel(label, expanded, opens)}
      aria-busy={busy}
      aria-expanded={expanded}
      hitSlop={TOUCH_MARGIN}
      onPress={() => onToggle(!expanded)}
      style={({ pressed }) => [styles.row, pressed && PRESSED]}
    >
      <TouchMargin by={TOUCH_MARGIN} />
      {icon && <ConversationStatusIcon kind={icon} />}
      <ProcessingStatusText active={animate} style={styles.label}>
        {label}
      </ProcessingStatusText>
      <AppIcon name={expanded ? "chevron-up" : "chevron-down"} size={12} color={colors.faint} />
    </Pressable>
  );
}

/**
 * The verb names what a press will do, not the present state. With `读取` and `详情`, a closed row
 * gives `读取，展开详情` and an open one `读取，收起详情`; an empty `opens` ends the text after the verb.
 */
export function toggleLabel(label: string, expanded: boolean, opens: string): string {
  return `${label}，${expanded ? "收起" : "展开"}${opens}`;
}

/**
 * `flexShrink` lets a long label give way, so that it does not push the chevron out of the row.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xxs,
    },
    label: { ...typography.caption, fontSize: 13, flexShrink: 1, color: colors.faint },
  }),
);
