/*
 * Frames a line diff in a bordered box, with a header that folds and unfolds it. Whether it is
 * open is held by the conversation's disclosure hook, under a key made from the title. Without the
 * header the diff is always shown and that state has no effect.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useConversationDisclosure } from "@/ui/kit/disclosure";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AgentInlineDiff } from "./agent-inline-diff";

interface AgentProposalDiffProps {
  readonly before: string;
  readonly after: string;
  readonly title: string;
  /** When false, the diff is always expanded and the title is hidden. */
  readonly disclosure?: boolean;
  /**
   * Only the starting value handed to the disclosure hook; it changes nothing when disclosure is
   * false.
   */
  readonly initiallyExpanded?: boolean;
  /** Drops the side borders, for use inside another card. */
  readonly embedded?: boolean;
}

/** A line diff behind its title. */
export function AgentProposalDiff({
  before,
  after,
  title,
  disclosure = true,
  initiallyExpanded = false,
  embedded = false,
}: AgentProposalDiffProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // The key contains nothing but the title, so diffs that are to fold separately need different
  // titles.
  const [expanded, setExpanded] = useConversationDisclosure(`diff:${title}`, initiallyExpanded);
  // The diff is mounted only while it is visible, so a folded one costs no comparison. Folding
  // also discards its row count, and it starts with the first portion again when reopened.
  return (
    <View style={[styles.box, embedded && styles.embedded]}>
      {disclosure && (
        <Pressable
          role="button"
          aria-label={`${title}，${expanded ? "收起" : "展开"}`}
          aria-expanded={expanded}
          onPress={() => setExpanded(!expanded)}
          style={({ pressed }) => [styles.header, pressed && styles.pressed]}
        >
          <Text style={styles.title}>{title}</Text>
          <AppIcon name={expanded ? "chevron-up" : "chevron-down"} size={16} color={colors.muted} />
        </Pressable>
      )}
      {(expanded || !disclosure) && <AgentInlineDiff before={before} after={after} />}
    </View>
  );
}

/**
 * The embedded style follows the box in the style list and removes its side borders and corners,
 * while the lines above and below remain. Hidden overflow keeps the coloured rows inside the
 * rounded corners.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    box: {
      overflow: "hidden",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.md,
      backgroundColor: colors.surface,
    },
    embedded: { borderLeftWidth: 0, borderRightWidth: 0, borderRadius: 0 },
    header: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xxs,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    title: { ...typography.caption, flex: 1, fontWeight: "600", color: colors.ink },
  }),
);
