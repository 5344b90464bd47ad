/*
 * Renders what a proposal touches: two labelled rows for the work and the target, then a panel
 * with its structural impact. The texts come ready from the card model, and this code only limits
 * how much of them is shown. The panel disappears when there are no impact lines, while the two
 * rows stay.
 */
import { StyleSheet, Text, View } from "react-native";
import { textStart } from "@/domain/core/text/cut-text";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { AgentProposalCardModel } from "./card-model";

/**
 * Lines beyond this count are not rendered, only counted in a closing note.
 */
const MAX_IMPACT_LINES = 8;
const IMPACT_LINE_MAX_LENGTH = 240;

/** What the author checks before deciding: the work, the target and the impact. */
export function ReviewDetails({ model }: { readonly model: AgentProposalCardModel }) {
  const styles = useStyles();
  return (
    <View style={styles.details}>
      <View>
        <TargetRow label="作品" value={model.projectLabel} />
        <TargetRow label="对象" value={model.targetLabel} />
      </View>
      <ProposalImpact lines={model.impactLines} />
    </View>
  );
}

/**
 * The value takes the width left by the label and is cut after two lines, so a long title cannot
 * push the impact panel far down.
 */
function TargetRow({ label, value }: { readonly label: string; readonly value: string }) {
  const styles = useStyles();
  return (
    <View style={styles.row}>
      <Text style={styles.note}>{label}</Text>
      <Text numberOfLines={2} style={styles.value}>
        {value}
      </Text>
    </View>
  );
}

/**
 * Several lines form a bulleted list with each line shortened; a single line has no bullet and is
 * shown in full, whatever its length.
 */
function ProposalImpact({ lines }: { readonly lines: readonly string[] }) {
  const styles = useStyles();
  if (lines.length === 0) return null;
  // Zero or negative while everything fits, which hides the note. With 11 lines, the first 8 are
  // shown and the note counts 3.
  const omitted = lines.length - MAX_IMPACT_LINES;
  return (
    <View role="group" aria-label="结构影响" style={styles.impact}>
      <Text style={styles.impactTitle}>结构影响</Text>
      {lines.slice(0, MAX_IMPACT_LINES).map((line, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines never move, and may repeat
        <View key={at} style={styles.row}>
          {lines.length > 1 && (
            <Text aria-hidden style={styles.bullet}>
              •
            </Text>
          )}
          <Text style={styles.value}>{lines.length > 1 ? shortened(line) : line}</Text>
        </View>
      ))}
      {omitted > 0 && <Text style={styles.note}>{`另有 ${omitted} 项影响已省略`}</Text>}
    </View>
  );
}

/**
 * The ellipsis is added after the cut, so it does not count towards the limit.
 */
function shortened(line: string): string {
  return line.length > IMPACT_LINE_MAX_LENGTH
    ? `${textStart(line, IMPACT_LINE_MAX_LENGTH)}…`
    : line;
}

const useStyles = themedStyles((colors) => {
  const text = { ...typography.caption, fontWeight: "400", lineHeight: 19 } as const;
  return StyleSheet.create({
    details: { gap: spacing.sm, paddingHorizontal: spacing.md },
    row: { flexDirection: "row", gap: spacing.sm },
    note: { ...text, color: colors.faint },
    value: { ...text, flex: 1, color: colors.muted },
    impact: {
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm,
      borderRadius: radii.sm,
      backgroundColor: colors.surfaceMuted,
    },
    impactTitle: { ...typography.micro, paddingBottom: 2, color: colors.ink },
    bullet: { ...text, color: colors.warning },
  });
});
