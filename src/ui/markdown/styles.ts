import { StyleSheet } from "react-native";
import {
  fontFamilies,
  radii,
  spacing,
  type ThemeColors,
  typography,
} from "@/ui/theme/design-tokens";
import type { ReadingTextStyle } from "@/ui/theme/reading-typography";

/** A reply in a conversation, or the preview of a document. */
export type MarkdownVariant = "message" | "document";

export type MarkdownStyles = ReturnType<typeof createMarkdownStyles>;

export function createMarkdownStyles(
  colors: ThemeColors,
  reading: ReadingTextStyle,
  variant: MarkdownVariant,
) {
  const isDocument = variant === "document";
  const scale = reading.fontSize / (isDocument ? 17 : 14);
  const scaled = (size: number) => Math.round(size * scale);
  const { fontFamily, fontSize, lineHeight } = reading;
  const documentSpacing = isDocument ? { letterSpacing: 0.35 } : {};

  return StyleSheet.create({
    markdown: { width: "100%", gap: spacing.lg },
    body: {
      ...typography.body,
      color: colors.ink,
      fontFamily,
      fontSize,
      lineHeight,
      ...documentSpacing,
    },
    blockGap: { fontSize: spacing.lg, lineHeight: spacing.lg },
    heading: {
      ...typography.heading,
      color: colors.ink,
      fontFamily,
      fontSize: scaled(15),
      lineHeight: scaled(21),
      ...documentSpacing,
    },
    headingOne: {
      ...typography.display,
      fontFamily,
      fontSize: scaled(20),
      lineHeight: scaled(28),
      ...documentSpacing,
    },
    headingTwo: {
      ...typography.title,
      fontFamily,
      fontSize: scaled(17),
      lineHeight: scaled(22),
      ...documentSpacing,
    },
    listMarker: { color: colors.muted },
    quoteText: {
      ...typography.body,
      color: colors.muted,
      fontFamily,
      fontSize,
      lineHeight: isDocument ? lineHeight : Math.round((lineHeight * 24) / 25),
      ...documentSpacing,
    },
    inlineBold: { fontWeight: "700" },
    inlineCode: {
      backgroundColor: colors.surfaceMuted,
      color: colors.ink,
      borderRadius: radii.xs,
      fontFamily: fontFamilies.code,
      fontSize: 13,
    },
    link: { color: colors.primary, textDecorationLine: "underline" },
    codeBlock: {
      borderWidth: 1,
      borderColor: colors.borderSoft,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
      overflow: "hidden",
    },
    codeLanguage: {
      ...typography.micro,
      color: colors.faint,
      fontFamily: fontFamilies.code,
      textTransform: "uppercase",
      paddingHorizontal: spacing.md,
      paddingTop: spacing.sm,
    },
    codeText: {
      color: colors.ink,
      fontFamily: fontFamilies.code,
      fontSize: 13,
      lineHeight: 20,
      padding: spacing.md,
    },
    tableFrame: {
      maxWidth: "100%",
      borderWidth: 1,
      borderColor: colors.borderSoft,
      borderRadius: radii.md,
      overflow: "hidden",
    },
    tableScroll: { flexGrow: 0 },
    tableRow: { flexDirection: "row", alignItems: "stretch" },
    tableCell: {
      flexShrink: 0,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm,
      borderRightWidth: 1,
      borderBottomWidth: 1,
      borderColor: colors.borderSoft,
    },
    tableText: { flexShrink: 0 },
    tableHeader: { backgroundColor: colors.surfaceMuted },
    tableHeaderText: { fontWeight: "600" },
    tableLastRow: { borderBottomWidth: 0 },
    tableLastColumn: { borderRightWidth: 0 },
  });
}
