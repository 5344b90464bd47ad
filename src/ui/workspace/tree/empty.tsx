/*
 * Shows a title and a hint below it as a placeholder. Both texts come from the caller, and the
 * colours follow the theme through the style hook.
 */
import { StyleSheet, Text, View } from "react-native";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";

/** What a section of the drawer shows while it has no rows. */
export function EmptyTree({ title, hint }: { readonly title: string; readonly hint: string }) {
  const styles = useStyles();
  return (
    <View style={styles.empty}>
      <Text style={styles.emptyTitle}>{title}</Text>
      <Text style={styles.emptyHint}>{hint}</Text>
    </View>
  );
}

/**
 * The two lines share the caption typography and differ only in colour.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    empty: { gap: spacing.xxs, padding: spacing.md },
    emptyTitle: { ...typography.caption, color: colors.ink },
    emptyHint: { ...typography.caption, color: colors.muted },
  }),
);
