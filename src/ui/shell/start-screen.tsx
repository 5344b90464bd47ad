/*
 * Opens the local workspace through runningApp and reports the result, with a button to try again
 * unless it is open. Its colours come from the device's scheme and from constants here, so it
 * needs neither the store nor a theme provider.
 */
import { useEffect, useState } from "react";
import { Pressable, StyleSheet, Text, useColorScheme, View } from "react-native";
import { runningApp } from "@/application/running-app";

type Opening = "opening" | "open" | "open-elsewhere" | "failed";

const MESSAGES: Readonly<Record<Opening, string>> = {
  opening: "正在打开本地工作区…",
  open: "本地工作区已打开。",
  "open-elsewhere": "本地工作区已在另一个窗口中打开。请先关闭那个窗口，再重新加载。",
  failed: "本地工作区初始化失败，请重试。",
};

export function StartScreen() {
  const [opening, setOpening] = useState<Opening>("opening");
  const colours = useColorScheme() === "dark" ? DARK : LIGHT;

  const open = () => {
    setOpening("opening");
    // True means that it was opened here, false that another window has it open, and a rejection
    // that opening failed.
    runningApp.openWorkspace().then(
      (opened) => setOpening(opened ? "open" : "open-elsewhere"),
      () => setOpening("failed"),
    );
  };
  // Opens once on mount; with no dependencies, later changes of state don't open it again. The
  // function returns nothing, as React would take a returned function for a cleanup.
  useEffect(open, []);

  return (
    <View style={[styles.screen, { backgroundColor: colours.paper }]}>
      <Text role="heading" style={[styles.title, { color: colours.ink }]}>
        Quillmere
      </Text>
      <Text aria-live="polite" style={[styles.message, { color: colours.muted }]}>
        {MESSAGES[opening]}
      </Text>
      {(opening === "open-elsewhere" || opening === "failed") && (
        <Pressable
          role="button"
          onPress={open}
          style={[styles.button, { borderColor: colours.muted }]}
        >
          <Text style={{ color: colours.ink }}>重新加载</Text>
        </Pressable>
      )}
    </View>
  );
}

/**
 * Both palettes need the same keys, since the screen picks one as a whole. Any scheme but "dark"
 * gets this one.
 */
const LIGHT = { paper: "#faf9f6", ink: "#1f1d1a", muted: "#6b665e" };
const DARK = { paper: "#171614", ink: "#ece8e1", muted: "#a39d93" };

const styles = StyleSheet.create({
  screen: { flex: 1, alignItems: "center", justifyContent: "center", padding: 32, gap: 12 },
  title: { fontSize: 28, fontWeight: "600" },
  message: { fontSize: 15, lineHeight: 24, textAlign: "center" },
  button: {
    marginTop: 8,
    minHeight: 44,
    paddingHorizontal: 24,
    justifyContent: "center",
    borderWidth: 1,
    borderRadius: 8,
  },
});
