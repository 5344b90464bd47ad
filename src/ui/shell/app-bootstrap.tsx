import { hideAsync } from "expo-splash-screen";
import { type ReactNode, useEffect } from "react";
import { StyleSheet, View } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { UnreadableRecord } from "@/ui/settings/unreadable-record";
import { useTheme } from "@/ui/theme/provider";
import { BootstrapView } from "./bootstrap-view";

/** Initializes the store. Screens are mounted only while the workspace is ready. */
export function AppBootstrap({ children }: { readonly children: ReactNode }) {
  const phase = useAppStore((app) => app.phase);
  const failure = useAppStore((app) => app.lastError?.message);
  const initialize = useAppStore((app) => app.initialize);
  const flushPending = useAppStore((app) => app.flushPending);
  useEffect(() => {
    void initialize();
    // A render error unmounts the whole tree without any lifecycle event, so flush on unmount.
    return () => void flushPending();
  }, [initialize, flushPending]);

  if (phase === "booting") {
    return (
      <StartupSurface key="loading" ready={false}>
        <BootstrapView />
      </StartupSurface>
    );
  }
  return (
    <StartupSurface key="ready" ready>
      {phase === "ready" ? (
        children
      ) : (
        <BootstrapView
          failure={failure ?? "本地工作区初始化失败，请重试。"}
          onReload={() => void initialize()}
        >
          <UnreadableRecord record="rootText" onSetAside={() => void initialize()} />
        </BootstrapView>
      )}
    </StartupSurface>
  );
}

interface StartupSurfaceProps {
  readonly ready: boolean;
  readonly children: ReactNode;
}

/** Hides the native splash screen once the ready content is laid out. */
function StartupSurface({ ready, children }: StartupSurfaceProps) {
  const { colors } = useTheme();
  const showApp = () => {
    if (ready) hideAsync().catch(() => {}); // it is hidden already
  };
  return (
    <View style={[styles.surface, { backgroundColor: colors.canvas }]} onLayout={showApp}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({ surface: { flex: 1 } });
