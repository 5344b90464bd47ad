/*
 * Defines the styles shared by the community pages as a function of the theme colours. A few
 * fragments are built first and spread into several entries, so changing one fragment changes all
 * its users. The function itself is exported so that another style sheet can spread its result and
 * add to it, as the team plaza does.
 */
import { StyleSheet } from "react-native";
import {
  control,
  pageWidth,
  radii,
  spacing,
  type ThemeColors,
  typography,
} from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/** A longer text scrolls in its field, so that the form's buttons stay within reach. */
const LONG_FIELD = { maxHeight: 360, textAlignVertical: "top" } as const;

/** The look that the marketplace, the team plaza and feedback share. */
export function marketplaceStyles(colors: ThemeColors) {
  // Used for both page titles and the account name, which therefore look the same.
  const heading = { ...typography.heading, color: colors.ink };
  // The constant assertion keeps the weight as the literal "400"; widened to a plain string, it
  // would not fit the text style type once spread.
  const muted = { ...typography.caption, fontWeight: "400", color: colors.muted } as const;
  // The thinnest line the platform can draw. It sits on top, so it separates an element from what
  // comes before it.
  const rule = { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.borderSoft };
  // An entry with a basis of 45% shares its line with one other: two take 90% and leave the rest
  // for the gap, and a third wraps. The full filter asks for 100% and so gets a line of its own
  // when applied after the plain one. A minimum width of 0 lets a flexible child become narrower
  // than its content. Long fields grow from their own minimum height up to the shared maximum of
  // 360.
  return StyleSheet.create({
    screen: { flex: 1, backgroundColor: colors.canvas },
    page: { ...pageWidth, gap: spacing.lg, padding: spacing.lg, paddingBottom: spacing.xxxl },
    pinnedActions: { ...pageWidth, ...rule, gap: spacing.sm, padding: spacing.lg },
    column: { gap: spacing.md },
    field: { gap: spacing.xs },
    row: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: spacing.sm },
    line: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    flex: { flex: 1, minWidth: 0 },
    fill: { flexGrow: 1 },
    half: { flexGrow: 1, flexBasis: "45%" },
    hidden: { display: "none" },

    account: {
      ...pageWidth,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingVertical: spacing.sm,
      paddingLeft: spacing.lg,
      paddingRight: spacing.xs,
    },
    identity: { flex: 1, minWidth: 0, gap: 2 },
    accountActions: { flexDirection: "row", flexShrink: 0 },
    tabs: { ...pageWidth, paddingHorizontal: spacing.lg, paddingBottom: spacing.sm },

    searchRow: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    searchButton: { minWidth: 64, minHeight: control.inputHeight },
    filterButton: { minWidth: 64 },
    filterPanel: {
      gap: spacing.md,
      padding: spacing.md,
      borderRadius: radii.lg,
      backgroundColor: colors.surfaceMuted,
    },
    filterGrid: { flexDirection: "row", flexWrap: "wrap", gap: spacing.md },
    filter: { flexGrow: 1, flexShrink: 1, flexBasis: "45%", minWidth: 0, gap: spacing.xxs },
    filterFull: { flexBasis: "100%" },
    resultsHeader: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    empty: { alignItems: "center", gap: spacing.md, paddingVertical: spacing.xxxl },

    multiline: { ...LONG_FIELD, minHeight: 112 },
    bodyInput: { ...LONG_FIELD, minHeight: 180 },
    card: {
      gap: spacing.sm,
      padding: spacing.lg,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    divider: { ...rule, gap: spacing.sm, paddingTop: spacing.md },

    title: heading,
    accountName: heading,
    text: { ...typography.body, color: colors.ink },
    muted,
    emptyText: { ...muted, textAlign: "center" },
    small: { ...typography.micro, fontWeight: "400", color: colors.muted },
  });
}

/**
 * Components use this hook; code that already has the colours calls the function above.
 */
export const useMarketplaceStyles = themedStyles(marketplaceStyles);
