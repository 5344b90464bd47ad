import { StyleSheet } from "react-native";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

export const useMarketplaceAuthStyles = themedStyles((colors) =>
  StyleSheet.create({
    page: {
      flexGrow: 1,
      alignItems: "center",
      justifyContent: "center",
      paddingVertical: spacing.xxxl,
    },
    form: { width: "100%", maxWidth: 400, gap: spacing.lg },
    header: { alignItems: "center", gap: spacing.xs },
    footer: { alignItems: "center", gap: spacing.xxs },
    title: { ...typography.display, color: colors.ink, textAlign: "center" },
    subtitle: { ...typography.caption, color: colors.muted, textAlign: "center" },
    note: { ...typography.micro, fontWeight: "400", color: colors.muted, textAlign: "center" },
    submit: { minHeight: control.inputHeight },
    switchRow: {
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      justifyContent: "center",
    },
    switchButton: { minWidth: 0 },
    codeRow: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: spacing.sm },
    codeInput: { flexGrow: 1, flexBasis: 120, minWidth: 0 },
    codeButton: { flexGrow: 1, minHeight: control.inputHeight },
  }),
);
