/*
 * Defines the one style sheet that the analysis components share, built from the design tokens and
 * the colors of the theme. Fragments used by several styles stand first and are spread into them;
 * a property written after a spread overrides the fragment. Components call useAnalysisStyles and
 * combine the entries in arrays, where a later entry wins, so state styles such as markOn have to
 * follow the base style.
 */
import { StyleSheet } from "react-native";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * The thinnest line the platform can draw, used for the borders and dividers but not for the
 * selection mark, which has a heavier 1.5.
 */
const HAIRLINE = StyleSheet.hairlineWidth;
/**
 * The least height of section headers and the model chip, and both sides of the trailing slot in a
 * row.
 */
const TOUCH = control.minimumTouchTarget;
/**
 * A 22-point square that centers its content. `trailing` keeps the centering but overrides the
 * size with TOUCH.
 */
const MARK = { width: 22, height: 22, alignItems: "center", justifyContent: "center" } as const;
const LINE = { flexDirection: "row", alignItems: "center" } as const;
/**
 * The weight comes after the spread, so it replaces the one that the caption token may carry.
 */
const PLAIN_CAPTION = { ...typography.caption, fontWeight: "400" } as const;
/** A longer text scrolls in its field, so that what follows the field stays within reach. */
const TALL_FIELD = { maxHeight: 400, textAlignVertical: "top" } as const;

/**
 * Some entries are looked up by a computed name: SelectRow reads `radio` or `checkbox` by its
 * mode, and AnalysisTag reads `neutralTag`, `successTag` or `dangerTag` by its tone. Renaming one
 * of these means changing the prop values too.
 */
export const useAnalysisStyles = themedStyles((colors) => {
  // Built in here because its color depends on the theme. It separates rows and also sets off the
  // bars, the sheet footer, the danger zone and the result body.
  const topBorder = { borderTopWidth: HAIRLINE, borderTopColor: colors.border };
  // `minWidth: 0` lets a flexible box get narrower than its text, so a long title is cut instead
  // of pushing its neighbors out. In a title line the title shrinks and the tag does not.
  // `overflow: "hidden"` on `group` clips the background of a pressed row to the rounded corners.
  // A text area starts at 220 and stops growing at 400.
  return StyleSheet.create({
    screen: { flex: 1, backgroundColor: colors.canvas },
    page: { gap: spacing.xxl, padding: spacing.lg },
    fill: { flex: 1, minWidth: 0 },
    caption: { ...PLAIN_CAPTION, color: colors.muted },
    faintCaption: { ...PLAIN_CAPTION, color: colors.faint },

    section: { gap: spacing.sm },
    sectionHeader: { ...LINE, minHeight: TOUCH, gap: spacing.sm },
    sectionTitle: { ...typography.heading, color: colors.ink },
    actions: { ...LINE, gap: spacing.xxs },
    group: {
      overflow: "hidden",
      borderWidth: HAIRLINE,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },

    row: { ...LINE, minHeight: 60 },
    divider: topBorder,
    rowMain: { ...LINE, flex: 1, alignSelf: "stretch", gap: spacing.md, padding: spacing.md },
    pressed: { backgroundColor: colors.surfaceHover },
    copy: { flex: 1, minWidth: 0, gap: 2 },
    titleLine: { ...LINE, gap: spacing.sm },
    rowTitle: { ...typography.treePrimary, flexShrink: 1, color: colors.ink },
    disabledTitle: { color: colors.faint },
    trailing: { ...MARK, width: TOUCH, height: TOUCH },

    mark: { ...MARK, borderWidth: 1.5, borderColor: colors.faint, backgroundColor: colors.canvas },
    radio: { borderRadius: radii.round },
    checkbox: { borderRadius: 6 },
    markOn: { borderColor: colors.neutralSolid, backgroundColor: colors.neutralSolid },
    markDisabled: { borderColor: colors.surfaceSelected, backgroundColor: colors.surfaceMuted },

    tag: {
      ...typography.micro,
      flexShrink: 0,
      overflow: "hidden",
      paddingHorizontal: spacing.sm,
      paddingVertical: 2,
      borderRadius: radii.round,
    },
    neutralTag: { color: colors.muted, backgroundColor: colors.surfaceMuted },
    successTag: { color: colors.success, backgroundColor: colors.successSoft },
    dangerTag: { color: colors.danger, backgroundColor: colors.dangerSoft },

    empty: { alignItems: "center", gap: spacing.md, padding: spacing.xl },
    emptyText: { ...PLAIN_CAPTION, lineHeight: 19, textAlign: "center", color: colors.muted },
    emptyActions: { ...LINE, flexWrap: "wrap", justifyContent: "center", gap: spacing.sm },

    bar: {
      ...topBorder,
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
      backgroundColor: colors.canvas,
    },
    hintRow: { ...LINE, gap: spacing.xxs },
    barRow: { ...LINE, gap: spacing.sm },
    barAction: { minWidth: 116 },
    modelChip: {
      ...LINE,
      flex: 1,
      minWidth: 0,
      minHeight: TOUCH,
      gap: spacing.sm,
      paddingHorizontal: spacing.md,
      borderWidth: HAIRLINE,
      borderColor: colors.border,
      borderRadius: radii.md,
      backgroundColor: colors.surface,
    },
    modelLabel: { ...typography.caption, fontWeight: "600", color: colors.ink },
    modelMeta: { ...typography.composerControl, color: colors.faint },

    sheetBody: { gap: spacing.lg, padding: spacing.lg },
    sheetFooter: {
      ...LINE,
      ...topBorder,
      justifyContent: "flex-end",
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
    },
    footerText: { ...PLAIN_CAPTION, flex: 1, color: colors.muted },
    field: { gap: spacing.xxs },
    choiceRow: { ...LINE, flexWrap: "wrap", gap: spacing.sm },
    textArea: { ...TALL_FIELD, minHeight: 220 },
    prompt: { ...TALL_FIELD, minHeight: 260 },
    dangerZone: { ...topBorder, gap: spacing.sm, paddingTop: spacing.lg },

    resultTitle: { ...typography.title, color: colors.ink },
    resultDescription: { ...typography.body, lineHeight: 22, color: colors.muted },
    resultBody: { ...topBorder, paddingTop: spacing.lg },

    statusIcon: MARK,
    progressError: { color: colors.danger },
  });
});
