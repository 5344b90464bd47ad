import type { ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { fontFamilies, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/** What an opened row shows, beside a rule that hangs from the row's icon. */
export function DetailBody({ children }: { readonly children: ReactNode }) {
  return <View style={useDetailStyles().body}>{children}</View>;
}

interface DetailSectionProps {
  readonly label: string;
  readonly value: string;
  readonly font?: "code" | "prose";
}

export function DetailSection({ label, value, font = "code" }: DetailSectionProps) {
  const styles = useDetailStyles();
  return (
    <View style={styles.section}>
      <Text style={styles.label}>{label}</Text>
      <Text selectable style={styles[font]}>
        {value}
      </Text>
    </View>
  );
}

export const useDetailStyles = themedStyles((colors) =>
  StyleSheet.create({
    body: {
      gap: spacing.md,
      marginLeft: 7,
      marginBottom: spacing.xs,
      paddingLeft: 15,
      borderLeftWidth: 2,
      borderLeftColor: colors.surfaceSelected,
    },
    section: { gap: spacing.xs },
    label: { ...typography.micro, fontSize: 10.5, color: colors.faint },
    code: { fontFamily: fontFamilies.code, fontSize: 11, lineHeight: 18, color: colors.muted },
    prose: { ...typography.caption, lineHeight: 18, color: colors.muted },
  }),
);
