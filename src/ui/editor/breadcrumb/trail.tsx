/*
 * Lays out the segments in one row, with a slash before each but the first, and decides which
 * labels give way when the row gets narrow. The first and the fixed segments keep their width, the
 * longest of the others shrinks before the rest, and whatever still doesn't fit is clipped. The
 * trail holds no picker state: the caller says which segment is expanded and what a press does.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { TouchMargin } from "@/ui/kit/controls/touch-margin";
import { useDelayedFlag } from "@/ui/kit/use-delayed-flag";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

export interface BreadcrumbSegment {
  /**
   * The React key of the step, so it must be unique within a trail.
   */
  readonly key: string;
  readonly label: string;
  /** Whether the segment's picker is open. */
  readonly expanded: boolean;
  readonly accessibilityLabel: string;
  readonly accessibilityHint: string;
  /** Keeps its whole label when the row gets narrow; the first segment always does. */
  readonly fixed?: boolean;
  readonly onPress: () => void;
}

interface BreadcrumbTrailProps {
  readonly segments: readonly BreadcrumbSegment[];
  readonly disabled: boolean;
}

/** A row of breadcrumb segments, each a button. */
export function BreadcrumbTrail({ segments, disabled }: BreadcrumbTrailProps) {
  const styles = useStyles();
  // Takes the longest label among the segments that may shrink, or undefined if there are none.
  // With 创作空间, a title of 9 characters, 第 2 节 and a fixed 正文, the first and last are filtered out
  // and the title wins by 9 to 5. The sort is stable, so the earlier of two equal labels is taken.
  // Filtering and sorting keep the same objects, which the comparison by identity below relies on.
  const [longest] = segments
    .filter(({ fixed }, index) => index > 0 && !fixed)
    .toSorted((a, b) => b.label.length - a.label.length);
  return (
    <View style={styles.trail}>
      {segments.map((segment, index) => (
        <View
          key={segment.key}
          style={[
            styles.step,
            index > 0 && !segment.fixed && styles.shrinkingStep,
            segment === longest && styles.longestStep,
          ]}
        >
          {index > 0 && (
            <Text aria-hidden style={styles.separator}>
              /
            </Text>
          )}
          <SegmentButton
            segment={segment}
            isCurrent={index === segments.length - 1}
            disabled={disabled}
          />
        </View>
      ))}
    </View>
  );
}

interface SegmentButtonProps {
  readonly segment: BreadcrumbSegment;
  readonly isCurrent: boolean;
  readonly disabled: boolean;
}

function SegmentButton({ segment, isCurrent, disabled }: SegmentButtonProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Presses are blocked by `disabled` itself; only the faded label follows the delayed flag.
  const looksDisabled = useDelayedFlag(disabled);
  const { label, expanded, accessibilityLabel, accessibilityHint, onPress } = segment;
  return (
    <Pressable
      role="button"
      aria-label={accessibilityLabel}
      aria-expanded={expanded}
      accessibilityHint={accessibilityHint}
      disabled={disabled}
      hitSlop={TOUCH_MARGIN}
      onPress={onPress}
      style={({ pressed }) => [styles.segment, (pressed || expanded) && styles.highlighted]}
    >
      <TouchMargin by={TOUCH_MARGIN} />
      <Text
        numberOfLines={1}
        style={[
          styles.label,
          isCurrent && styles.currentLabel,
          looksDisabled && styles.disabledLabel,
        ]}
      >
        {label}
      </Text>
      <AppIcon name={expanded ? "chevron-up" : "chevron-down"} size={12} color={colors.faint} />
    </Pressable>
  );
}

/**
 * Half of what the button lacks to the minimum target, added on each side: a height of 28 under a
 * minimum of 44 would give 8. It can stand below the component because it is read only on render,
 * after the module has run.
 */
const TOUCH_MARGIN = (control.minimumTouchTarget - control.iconButton) / 2;

/**
 * With shrink factors of 10,000 to 1 and equal widths, the longest step takes 10,000 of every
 * 10,001 points of a shortfall until it is down to 56; only then do the other steps shrink
 * noticeably. Its maxWidth of 100% lifts their 40% cap only because it comes later in the style
 * array.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    trail: {
      flex: 1,
      alignSelf: "stretch", // so that the clipping leaves the touch margins
      flexDirection: "row",
      alignItems: "center",
      minWidth: 0,
      overflow: "hidden", // large text beside a badge
    },
    step: { flexDirection: "row", alignItems: "center" },
    shrinkingStep: { flexShrink: 1, minWidth: 0, maxWidth: "40%" },
    // Shrinks first, so that a short chapter title is not truncated beside a long work title.
    longestStep: { flexShrink: 10_000, minWidth: 56, maxWidth: "100%" },
    separator: { ...typography.caption, color: colors.faint, paddingHorizontal: 1 },
    segment: {
      minHeight: control.iconButton,
      minWidth: 0,
      flexShrink: 1,
      flexDirection: "row",
      alignItems: "center",
      gap: 2,
      paddingHorizontal: spacing.xxs,
      borderRadius: radii.xs,
    },
    highlighted: { backgroundColor: colors.surfaceHover },
    label: { ...typography.caption, flexShrink: 1, color: colors.muted },
    currentLabel: { color: colors.ink, fontWeight: "600" },
    disabledLabel: { color: colors.faint },
  }),
);
