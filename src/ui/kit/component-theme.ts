/*
 * Builds, from the theme's colours, the styles that the shared controls draw with. The hook hands
 * back four things together: the colours, the base styles, and two style tables plus one colour
 * table keyed by button tone. A control puts a base style first in its style array and lays tone,
 * size and state over it, since in React Native a later entry overrides an earlier one. Most
 * entries are therefore partial and make sense only on top of their base.
 */
import { StyleSheet } from "react-native";
import { control, radii, spacing, type ThemeColors, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * Keys the tone tables below. A new tone needs an entry in every one of them, because `AppButton`
 * indexes them with whatever tone it is given.
 */
export type ButtonTone = "primary" | "secondary" | "danger" | "ghost";

/** The shared styles of the header, buttons, label, text field and divider. */
export const useComponentTheme = themedStyles((colors) => {
  // Kept as bare strings because an icon or a spinner takes its colour as a prop, not as a style.
  // The label styles below read the same record, so a button's text and its icon cannot drift
  // apart.
  const buttonForegroundColors: Readonly<Record<ButtonTone, string>> = {
    primary: colors.onNeutral,
    secondary: colors.ink,
    danger: colors.danger,
    ghost: colors.muted,
  };
  // Each tone sets a border colour even where no border should be seen, because `button` always
  // reserves a border 1 wide. Primary and danger repeat their background and ghost uses
  // transparent, so a button keeps its size when its tone changes.
  return {
    colors,
    styles: componentStyles(colors),
    buttonToneStyles: StyleSheet.create({
      primary: { backgroundColor: colors.neutralSolid, borderColor: colors.neutralSolid },
      secondary: { backgroundColor: colors.surfaceMuted, borderColor: colors.border },
      danger: { backgroundColor: colors.dangerSoft, borderColor: colors.dangerSoft },
      ghost: { backgroundColor: "transparent", borderColor: "transparent" },
    }),
    buttonLabelToneStyles: StyleSheet.create({
      primary: { color: buttonForegroundColors.primary },
      secondary: { color: buttonForegroundColors.secondary },
      danger: { color: buttonForegroundColors.danger },
      ghost: { color: buttonForegroundColors.ghost },
    }),
    buttonForegroundColors,
  };
});

/**
 * Lives outside the hook's callback but depends on nothing except the colours, so it has to be
 * given the same ones as the tone tables.
 */
function componentStyles(colors: ThemeColors) {
  // Where a typography preset is spread, the overrides must follow it: `headerTitle` gets size 14
  // because `fontSize` comes after `typography.heading`. `buttonCompact` and `buttonInline` lower
  // the minimum height to 36 and 30 and reset the minimum width of 88 to 0, so they have to be
  // applied after `button`. `minWidth: 0` on the text columns lets a long text shrink within its
  // row in a browser instead of pushing its neighbours out. The frame's margin of -2 and padding
  // of 2 cancel out, leaving 2 around the field for the focus colour.
  return StyleSheet.create({
    header: {
      minHeight: 52,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.xxs,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
      backgroundColor: colors.canvas,
    },
    headerText: { flex: 1, minWidth: 0 },
    headerTitleLine: { flexDirection: "row", alignItems: "baseline", gap: spacing.xs },
    headerEyebrow: { ...typography.micro, color: colors.faint, textTransform: "uppercase" },
    headerTitle: { ...typography.heading, fontSize: 14, color: colors.ink, flexShrink: 1 },
    headerSubtitle: { ...typography.caption, fontSize: 10.5, lineHeight: 14, color: colors.faint },

    button: {
      minHeight: control.minimumTouchTarget,
      minWidth: 88,
      maxWidth: "100%", // of a row that wraps, with large text
      alignItems: "center",
      justifyContent: "center",
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.xs,
      borderWidth: 1,
      borderRadius: radii.md,
    },
    buttonCompact: {
      minHeight: 36,
      minWidth: 0,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xxs,
      borderRadius: radii.sm,
    },
    buttonInline: {
      minHeight: 30,
      minWidth: 0,
      paddingHorizontal: spacing.xs,
      paddingVertical: spacing.xxs,
      borderRadius: radii.xs,
      backgroundColor: "transparent",
      borderColor: colors.borderSoft,
    },
    buttonDimmed: { backgroundColor: colors.surfaceSelected, borderColor: colors.borderSoft },
    buttonPressed: { opacity: 0.72, transform: [{ scale: 0.985 }] },
    buttonContent: {
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "center",
      gap: spacing.xs,
      maxWidth: "100%",
    },
    buttonContentWide: { alignSelf: "stretch" },
    buttonIconSlot: {
      width: spacing.xl,
      height: spacing.xl,
      alignItems: "center",
      justifyContent: "center",
    },
    buttonTexts: { flex: 1, minWidth: 0 },
    buttonLabel: { ...typography.caption, fontWeight: "600", flexShrink: 1 },
    buttonLabelAlone: { textAlign: "center" },
    buttonLabelInline: { fontSize: 11, lineHeight: 15, fontWeight: "500", color: colors.muted },
    buttonLabelDimmed: { color: colors.faint },
    buttonDescription: { ...typography.caption, color: colors.muted },

    iconButton: {
      width: control.iconButton,
      height: control.iconButton,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.sm,
    },
    iconButtonSelected: { backgroundColor: colors.surfaceSelected },
    iconButtonPressed: { backgroundColor: colors.surfaceHover },

    label: {
      flexDirection: "row",
      alignItems: "baseline",
      justifyContent: "space-between",
      gap: spacing.sm,
      marginBottom: spacing.xxs,
    },
    labelText: { ...typography.caption, fontSize: 11, fontWeight: "600", color: colors.muted },
    labelHint: { ...typography.caption, fontSize: 10, color: colors.faint, flexShrink: 1 },

    // The margin puts the field itself in line with the labels and buttons around it.
    inputFrame: { marginHorizontal: -2, padding: 2, borderRadius: radii.lg },
    inputFrameFocused: { backgroundColor: colors.primarySoft },
    input: {
      minHeight: control.inputHeight,
      padding: 10,
      fontSize: 12,
      color: colors.ink,
      backgroundColor: colors.canvas,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.sm,
      outlineWidth: 0, // the frame shows the focus
      outlineStyle: "solid", // the browser's default outline ignores the width
    },
    inputFocused: { borderColor: colors.primary },

    divider: { height: StyleSheet.hairlineWidth, backgroundColor: colors.borderSoft },
  });
}
