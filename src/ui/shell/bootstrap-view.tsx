/*
 * Draws what the user sees before the workspace is open: the logo and the name, and under them
 * either a spinner or a failure with a reload button. The failure prop alone chooses between the
 * two. The view starts nothing itself; AppBootstrap passes in the text, the reload and the offer
 * for an unreadable record.
 */
import type { ReactNode } from "react";
import { ActivityIndicator, Pressable, ScrollView, StyleSheet, Text, View } from "react-native";
import { SafeAreaView } from "react-native-safe-area-context";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

/**
 * onReload and children take effect only together with a failure; while loading, they are ignored.
 */
interface BootstrapViewProps {
  /** Why the workspace could not be opened; undefined while loading. */
  readonly failure?: string;
  /**
   * The reload button appears with every failure, so pass a handler whenever a failure is passed,
   * or a press does nothing.
   */
  readonly onReload?: () => void;
  /** Another way on than the reload. */
  readonly children?: ReactNode;
}

/** The loading and failure screen shown until the workspace is open. */
export function BootstrapView({ failure, onReload, children }: BootstrapViewProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Progress is announced politely, while a failure is an alert and may interrupt a screen reader.
  // The logo and the spinner are hidden from it because the texts next to them already tell as
  // much.
  return (
    <SafeAreaView style={styles.screen}>
      <ScrollView contentContainerStyle={styles.content}>
        <View aria-hidden style={styles.mark}>
          <AppIcon name="logo" size={52} color={colors.primary} />
        </View>
        <Text role="heading" style={styles.title}>
          Quillmere
        </Text>
        {failure === undefined ? (
          <>
            <ActivityIndicator aria-hidden size="small" color={colors.primary} />
            <Text aria-live="polite" style={styles.progress}>
              正在打开本地工作区…
            </Text>
          </>
        ) : (
          <>
            <Text role="alert" style={styles.failure}>
              {failure}
            </Text>
            <Pressable
              role="button"
              onPress={onReload}
              style={({ pressed }) => [styles.reload, pressed && styles.pressed]}
            >
              <Text style={styles.reloadText}>重新加载</Text>
            </Pressable>
            {children}
          </>
        )}
      </ScrollView>
    </SafeAreaView>
  );
}

/**
 * The content grows with flexGrow and has no fixed height: short content is centred in the window,
 * and a long failure with an offer below it can still extend past the window and scroll.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    screen: { flex: 1, backgroundColor: colors.canvas },
    content: {
      flexGrow: 1,
      alignItems: "center",
      justifyContent: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.xxxl,
    },
    mark: { width: 52, height: 52, borderRadius: radii.lg },
    title: { ...typography.title, color: colors.ink },
    progress: { ...typography.body, color: colors.muted },
    failure: { ...typography.body, maxWidth: "100%", color: colors.danger, textAlign: "center" },
    reload: {
      minHeight: control.minimumTouchTarget,
      justifyContent: "center",
      paddingHorizontal: spacing.xxl,
      borderRadius: radii.md,
      backgroundColor: colors.neutralSolid,
    },
    pressed: { opacity: 0.78 },
    reloadText: { fontSize: 13, fontWeight: "600", color: colors.onNeutral },
  }),
);
