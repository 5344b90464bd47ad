import { createContext, type ReactNode, useContext, useEffect, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { type AppToast, createToasts, type ToastOperations } from "./operations";

// Two contexts, so that components that only raise toasts don't re-render with each toast.
const OperationsContext = createContext<ToastOperations | null>(null);
const ToastContext = createContext<AppToast | null>(null);

export function AppToastProvider({ children }: { readonly children: ReactNode }) {
  const [toast, setToast] = useState<AppToast | null>(null);
  const [toasts] = useState(() => createToasts(setToast));
  useEffect(() => toasts.cancel, [toasts]);
  return (
    <OperationsContext value={toasts.operations}>
      <ToastContext value={toast}>
        <View style={layout.root}>
          {children}
          <AppToastOverlay />
        </View>
      </ToastContext>
    </OperationsContext>
  );
}

export function useAppToast(): ToastOperations {
  const operations = useContext(OperationsContext);
  if (operations === null) {
    throw new Error("useAppToast must be used within AppToastProvider.");
  }
  return operations;
}

const TONE_WORDS = { success: "成功", error: "错误", warning: "提醒", info: "提示" } as const;
const TONE_COLORS = {
  success: "success",
  error: "danger",
  warning: "warning",
  info: "info",
} as const;

/** The height of a screen's title bar, which holds its tabs and its way back. */
const TITLE_BAR_HEIGHT = 56;

/** Renders the current toast. Every modal window mounts its own, above its content. */
export function AppToastOverlay() {
  const toast = useContext(ToastContext);
  const { colors } = useTheme();
  const styles = useStyles();
  const insets = useSafeAreaInsets();
  if (toast === null) return null;
  return (
    <View
      aria-live={toast.tone === "error" ? "assertive" : "polite"}
      style={[layout.host, { top: insets.top + TITLE_BAR_HEIGHT + spacing.sm }]}
    >
      <View
        key={toast.id}
        accessible
        role="alert"
        aria-label={`${TONE_WORDS[toast.tone]}：${toast.text}`}
        style={styles.box}
      >
        <View
          aria-hidden
          style={[layout.mark, { backgroundColor: colors[TONE_COLORS[toast.tone]] }]}
        />
        <Text style={styles.text}>{toast.text}</Text>
      </View>
    </View>
  );
}

const layout = StyleSheet.create({
  root: { flex: 1 },
  host: {
    position: "absolute",
    left: spacing.lg,
    right: spacing.lg,
    flexDirection: "row",
    justifyContent: "center",
    zIndex: 10000,
    elevation: 10,
    pointerEvents: "none",
  },
  mark: { width: 8, height: 8, borderRadius: radii.round },
});

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    box: {
      maxWidth: 520,
      flexShrink: 1,
      minHeight: 44,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: 14,
      paddingVertical: 10,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.md,
      backgroundColor: colors.surface,
      boxShadow: [{ offsetX: 0, offsetY: 4, blurRadius: 12, color: `${colors.ink}24` }],
    },
    text: { ...typography.caption, color: colors.ink, flexShrink: 1, minWidth: 0 },
  }),
);
