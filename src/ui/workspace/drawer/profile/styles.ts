/*
 * Builds the style sheet that the profile views share, from the design tokens and the colours of
 * the current theme. Views get it by calling the hook, so a colour belongs here and not in the
 * views.
 */
import { StyleSheet } from "react-native";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * `scroll` does not grow, so a short body leaves the panel short, while `maxHeight` stops a long
 * one at 90% of the parent. `number` has the line height of `message`, 22, although its type is
 * that of a caption, which keeps both on the same line in an announcement row.
 */
export const useProfileStyles = themedStyles((colors) =>
  StyleSheet.create({
    panel: {
      width: "100%",
      maxWidth: 430,
      maxHeight: "90%",
      alignSelf: "center",
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    header: {
      flexDirection: "row",
      alignItems: "center",
      paddingLeft: spacing.xl,
      paddingRight: spacing.xs,
      paddingVertical: spacing.xs,
    },
    title: { ...typography.title, flex: 1, color: colors.ink },
    scroll: { flexGrow: 0 },
    body: { gap: spacing.md, paddingHorizontal: spacing.xl, paddingBottom: spacing.xl },
    description: { ...typography.body, lineHeight: 22, color: colors.muted },
    card: {
      gap: spacing.xs,
      padding: spacing.lg,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
    },
    caption: { ...typography.caption, color: colors.faint },
    value: { ...typography.title, color: colors.ink },
    link: { ...typography.body, lineHeight: 22, color: colors.info },
    lead: { backgroundColor: colors.primarySoft },
    leadHeading: { ...typography.caption, color: colors.ink },
    announcement: { flexDirection: "row", gap: spacing.md, paddingVertical: spacing.md },
    divided: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
    number: { ...typography.caption, lineHeight: 22, color: colors.faint },
    message: { ...typography.body, lineHeight: 22, flex: 1, color: colors.ink },
    code: { width: "100%", maxWidth: 320, aspectRatio: 1, alignSelf: "center" },
  }),
);
