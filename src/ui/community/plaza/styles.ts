/*
 * Builds the plaza's themed style sheet from the shared marketplace styles, the badge of the team
 * settings and a few entries of its own.
 */
import { StyleSheet } from "react-native";
import { marketplaceStyles } from "@/ui/community/styles";
import { teamStyles } from "@/ui/teams/settings/styles";
import { fontFamilies, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

export const useTeamPlazaStyles = themedStyles((colors) => {
  // Common base of the prompt and the notice, which add only their colours and, for the prompt,
  // the code font.
  const block = { ...typography.caption, padding: spacing.md, borderRadius: radii.sm };
  // Later entries replace earlier ones of the same name, so a name added below must not repeat a
  // marketplace style by accident.
  return {
    ...marketplaceStyles(colors),
    badge: teamStyles(colors).badge,
    ...StyleSheet.create({
      accent: { color: colors.ink, backgroundColor: colors.primarySoft },
      grow: { flexGrow: 1, flexBasis: 96 },
      members: { borderWidth: 1, borderColor: colors.border, borderRadius: radii.lg },
      member: { gap: spacing.xs, padding: spacing.md },
      memberDivider: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
      prompt: {
        ...block,
        fontFamily: fontFamilies.code,
        color: colors.ink,
        backgroundColor: colors.surfaceMuted,
      },
      notice: { ...block, color: colors.ink, backgroundColor: colors.warningSoft },
    }),
  };
});
