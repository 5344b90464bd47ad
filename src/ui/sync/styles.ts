/*
 * Holds the shared look of the sync screens as one style sheet built from the theme's colours and
 * the design tokens; components read it through `useSyncStyles`.
 */
import { StyleSheet } from "react-native";
import { control, pageWidth, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * Some entries depend on each other. `progressTrack` clips its overflow so the fill keeps to the
 * rounded ends, and `progressUnknown` must come after it in a style array, because both set the
 * background and the later one wins. `tab` starts at 30% of the row and grows, so where the
 * minimum sizes and gaps allow, three tabs fill a line and six make two lines. In `text`, the line
 * height follows the typography spread in order to override it.
 */
export const useSyncStyles = themedStyles((colors) =>
  StyleSheet.create({
    page: { flex: 1, backgroundColor: colors.canvas },
    content: {
      ...pageWidth,
      gap: spacing.md,
      padding: spacing.lg,
      paddingBottom: spacing.xxxl,
    },
    card: {
      gap: spacing.md,
      padding: spacing.lg,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    between: {
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      justifyContent: "space-between",
      gap: spacing.sm,
    },
    summary: { flexDirection: "row", flexWrap: "wrap", columnGap: spacing.lg },
    actions: { gap: spacing.sm },
    badge: {
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xxs,
      borderRadius: radii.round,
      backgroundColor: colors.surfaceMuted,
    },
    section: {
      gap: spacing.sm,
      paddingTop: spacing.md,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.border,
    },
    progressTrack: {
      height: spacing.xs,
      overflow: "hidden",
      borderRadius: radii.round,
      backgroundColor: colors.surfaceMuted,
    },
    progressUnknown: { backgroundColor: colors.primarySoft },
    progressFill: { height: "100%", borderRadius: radii.round, backgroundColor: colors.primary },
    tab: { minHeight: control.minimumTouchTarget, flexGrow: 1, flexBasis: "30%" },
    tabSelected: { backgroundColor: colors.surfaceSelected },
    row: { flexDirection: "row", flexWrap: "wrap", gap: spacing.sm },
    heading: { ...typography.display, color: colors.ink },
    title: { ...typography.title, color: colors.ink },
    text: { ...typography.body, lineHeight: 21, color: colors.ink },
    muted: { fontSize: 13, lineHeight: 19, color: colors.muted },
    label: { fontSize: 13, lineHeight: 19, fontWeight: "500", color: colors.ink },
    camera: { height: 300, overflow: "hidden", borderRadius: radii.lg },
  }),
);
