/*
 * Draws the pressable row that opens and closes a set of file changes, and the small line counts
 * that can sit at its trailing end. The heading holds no open state of its own: the caller passes
 * `expanded` and changes it from `onPress`, while the row remembers just whether it has focus.
 * Both components take their styles from one themed sheet.
 */
import { type ReactNode, useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { control, fontFamilies, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { describeLineCounts, type LineCounts } from "./file-changes";

interface FileChangeHeadingProps {
  readonly title: string;
  /** Read by screen readers after the title. */
  readonly detail: string;
  readonly expanded: boolean;
  /** Shows the file icon. */
  readonly file?: boolean;
  /** The taller heading of the whole summary. */
  readonly summary?: boolean;
  readonly onPress: () => void;
  /** Shown at the trailing end, or below the title when the row is narrow. */
  readonly children: ReactNode;
}

export function FileChangeHeading({
  title,
  detail,
  expanded,
  file = false,
  summary = false,
  onPress,
  children,
}: FileChangeHeadingProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Kept in state because the style callback below reads only `pressed`. A focused row gets the
  // same background as a pressed one, so someone using a keyboard can see where they are.
  const [focused, setFocused] = useState(false);
  return (
    <Pressable
      role="button"
      aria-label={title}
      accessibilityHint={detail}
      aria-expanded={expanded}
      onPress={onPress}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      style={({ pressed }) => [
        styles.heading,
        summary && styles.summary,
        (pressed || focused) && styles.highlighted,
      ]}
    >
      <View style={styles.leading}>
        <AppIcon
          name={expanded ? "chevron-down" : "chevron-right"}
          size={14}
          color={colors.faint}
        />
        {file && (
          <View style={styles.tile}>
            <AppIcon name="file" size={14} color={colors.muted} />
          </View>
        )}
        <Text numberOfLines={2} style={styles.title}>
          {title}
        </Text>
      </View>
      <View style={styles.trailing}>{children}</View>
    </Pressable>
  );
}

/**
 * A screen reader meets the two texts as one image and reads the wording from `describeLineCounts`
 * instead of signs and digits. With 3 additions and 0 deletions both numbers still show, as +3 and
 * −0; with two zeros nothing is rendered, so a caller needn't check first.
 */
export function FileChangeStats({ additions, deletions }: LineCounts) {
  const styles = useStyles();
  if (additions === 0 && deletions === 0) return null;
  return (
    <View role="img" aria-label={describeLineCounts({ additions, deletions })} style={styles.stats}>
      <Text style={styles.additions}>{`+${additions}`}</Text>
      <Text style={styles.deletions}>{`−${deletions}`}</Text>
    </View>
  );
}

/**
 * The leading part starts from a basis of 130 and grows. Once 130, the gap and the trailing part
 * no longer fit side by side, the row wraps, and `flex-end` keeps the trailing part at the right
 * edge of its own line.
 */
const useStyles = themedStyles((colors) => {
  const count = { ...typography.micro, fontFamily: fontFamilies.code };
  return StyleSheet.create({
    heading: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      alignContent: "center",
      justifyContent: "flex-end",
      columnGap: spacing.sm,
      rowGap: spacing.xxs,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm,
    },
    summary: { minHeight: control.minimumTouchTarget + spacing.md, paddingVertical: spacing.md },
    highlighted: { backgroundColor: colors.surfaceHover },
    leading: {
      flexGrow: 1,
      flexBasis: 130,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
    },
    tile: { padding: 5, borderRadius: radii.xs, backgroundColor: colors.surfaceMuted },
    title: { ...typography.caption, flex: 1, fontWeight: "600", color: colors.ink },
    trailing: {
      flexShrink: 1,
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      justifyContent: "flex-end",
      gap: spacing.sm,
    },
    stats: { flexDirection: "row", gap: spacing.xxs },
    additions: { ...count, color: colors.success },
    deletions: { ...count, color: colors.danger },
  });
});
