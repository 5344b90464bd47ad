/*
 * Holds one theme-dependent style sheet for the structure dialogs, so that panels, lists, rows and
 * forms look alike. A factory turns the theme's colors into the sheet, and the exported hook hands
 * the result to components. Components place their own styles after these in a style array to
 * adjust single values, so a change here reaches each place that does not override it.
 */
import { StyleSheet } from "react-native";
import { radii, spacing, type ThemeColors, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/** The styles shared by the structure dialogs. */
function createWorkspacePlotStructureStyles(colors: ThemeColors) {
  // Typography presets are spread first because later keys win: rowTitle keeps the caption preset
  // but sets its own size and weight. The panel is capped at 90% of its parent's height, and
  // `content` may shrink but not grow, so a short dialog stays small while a long one scrolls
  // beneath its header. `minWidth: 0` lets text columns become narrower than their content instead
  // of pushing buttons out. rowDisabled replaces just the background, so it has to follow `row` in
  // a style array.
  return StyleSheet.create({
    panel: {
      width: "100%",
      maxWidth: 560,
      maxHeight: "90%",
      alignSelf: "center",
      overflow: "hidden",
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    header: {
      minHeight: 64,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.xs,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
    },
    headerCopy: { flex: 1, minWidth: 0 },
    eyebrow: { ...typography.micro, color: colors.faint },
    title: { ...typography.title, color: colors.ink },

    content: { flexGrow: 0, flexShrink: 1 },
    contentContainer: { gap: spacing.lg, padding: spacing.lg },
    loading: {
      flexGrow: 1,
      minHeight: 220,
      alignItems: "center",
      justifyContent: "center",
      gap: spacing.md,
    },
    loadingText: { ...typography.caption, color: colors.faint },

    intro: { gap: spacing.xxs },
    introTitle: { ...typography.heading, color: colors.ink },
    introDescription: { ...typography.caption, lineHeight: 19, color: colors.muted },

    toolbar: {
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      justifyContent: "space-between",
      gap: spacing.sm,
    },
    toolbarActions: {
      flexShrink: 1,
      flexDirection: "row",
      flexWrap: "wrap",
      columnGap: spacing.xxs, // two buttons fit side by side on the narrowest phones
      rowGap: spacing.sm,
    },
    count: { ...typography.micro, color: colors.faint },

    row: {
      gap: spacing.xxs,
      paddingLeft: spacing.md,
      paddingRight: spacing.xs,
      paddingVertical: spacing.xs,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
    },
    rowDisabled: { backgroundColor: colors.surface },
    rowMain: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    rowCopy: { flex: 1, minWidth: 0, gap: 2 },
    rowTitle: { ...typography.caption, fontSize: 13, fontWeight: "600", color: colors.ink },
    rowDescription: { ...typography.micro, fontWeight: "400", color: colors.muted },
    rowMeta: { ...typography.micro, fontWeight: "400", color: colors.faint },
    rowActions: { flexDirection: "row", justifyContent: "flex-end", gap: spacing.xxs },
    footnote: { ...typography.micro, fontWeight: "400", lineHeight: 17, color: colors.faint },

    emptyState: {
      alignItems: "center",
      gap: spacing.xxs,
      padding: spacing.xl,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.borderSoft,
      borderRadius: radii.md,
    },
    emptyTitle: { ...typography.caption, fontWeight: "600", color: colors.ink },
    emptyDescription: { ...typography.micro, color: colors.faint },

    cover: { ...StyleSheet.absoluteFill, backgroundColor: colors.surface },
    formHeading: { gap: spacing.xxs },
    formTitle: { ...typography.title, color: colors.ink },
    formDescription: { ...typography.caption, lineHeight: 19, color: colors.muted },
    formAction: { flex: 1, minWidth: 0 },
    formatOptions: { gap: spacing.sm },
    tooLong: { ...typography.caption, marginTop: spacing.xs, color: colors.danger },
  });
}

/**
 * Created once at module level and called as a hook, so it belongs at the top of a component, as
 * in StructureRow, and not inside a condition or callback.
 */
export const useStructureStyles = themedStyles(createWorkspacePlotStructureStyles);
