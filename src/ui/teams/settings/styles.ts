/*
 * Builds the style sheet of the team screens from a palette. Colours come from the argument, while
 * spacing, radii and text styles come from the design tokens, so one builder serves both light and
 * dark. The hook at the end wraps the builder, and through it a component gets the sheet for the
 * palette in force.
 */
import { StyleSheet } from "react-native";
import type { ThemeColors } from "@/ui/theme/design-tokens";
import { control, pageWidth, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/** The look that all team screens share. */
export function teamStyles(colors: ThemeColors) {
  // Some entries count on each other. `cardActions` is positioned absolutely and takes no room, so
  // the right padding of 44 in `cardHeading` keeps the text from running under it. Two `half`
  // items need 140 + 8 + 140 = 288 of width inside `row`, and wrap below that. Where a typography
  // style is spread, the overrides must follow it: `text` turns the caption's weight 500 into 400
  // and its line height 17 into 19.
  return StyleSheet.create({
    page: { ...pageWidth, gap: spacing.xl, padding: spacing.lg, paddingBottom: spacing.xxxl },
    section: { gap: spacing.md },
    field: { gap: spacing.xs },
    row: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: spacing.sm },
    /** Two stand side by side where there is room. */
    half: { flexGrow: 1, flexBasis: 140 },
    equal: { flex: 1 },
    headingRow: { flexDirection: "row", alignItems: "center", gap: spacing.sm },

    intro: { ...typography.title, color: colors.ink },
    heading: { ...typography.heading, maxWidth: "100%", flexShrink: 1, color: colors.ink },
    label: { ...typography.caption, color: colors.ink },
    text: { ...typography.caption, fontWeight: "400", lineHeight: 19, color: colors.muted },
    badge: {
      ...typography.micro,
      paddingHorizontal: spacing.xs,
      paddingVertical: 2,
      overflow: "hidden",
      borderRadius: radii.xs,
      color: colors.muted,
      backgroundColor: colors.borderSoft,
    },

    card: {
      overflow: "hidden",
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    cardEnabled: { borderColor: colors.primary },
    cardBody: { gap: spacing.xs, padding: spacing.lg },
    cardHeading: { minHeight: control.iconButton, paddingRight: control.minimumTouchTarget },
    cardActions: { position: "absolute", top: spacing.lg, right: spacing.md },
    cardFooter: {
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "space-between",
      paddingHorizontal: spacing.xs,
      paddingVertical: spacing.xxs,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.border,
    },
    /** Scrolls by itself, so that hundreds of options don't bury the buttons below. */
    optionList: {
      maxHeight: 290,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.lg,
    },
    empty: { alignItems: "center", paddingVertical: spacing.xxl },
    pressed: { backgroundColor: colors.surfaceHover },

    descriptionInput: { height: 96, textAlignVertical: "top" },
    promptInput: { height: 180, textAlignVertical: "top" },
    rulesInput: { height: 160, textAlignVertical: "top" },
    managerInput: { minHeight: 160, textAlignVertical: "top" },
  });
}

/**
 * Created once at module level, because the cache of built sheets lives inside the hook's closure.
 * Creating it during a render would build a new sheet each time.
 */
export const useTeamStyles = themedStyles(teamStyles);
