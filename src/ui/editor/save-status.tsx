/*
 * Shows the save state as a small coloured icon and label. A table maps each state that needs
 * showing to its wording, colour and urgency, and the saved state leaves before the lookup.
 */
import { StyleSheet, Text, View } from "react-native";
import type { SaveState } from "@/application/workspace/view-state";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";

/**
 * Has no entry for "saved". A failure is "assertive", so a screen reader may interrupt to announce
 * it, while the others wait.
 */
const SHOWN = {
  saving: { text: "保存中", icon: "sync", color: "warning", live: "polite" },
  unsaved: { text: "未保存", icon: "edit", color: "muted", live: "polite" },
  error: { text: "保存失败", icon: "alert", color: "danger", live: "assertive" },
} as const;

/** Renders nothing once the document is saved. */
export function EditorSaveStatus({ state }: { readonly state: SaveState }) {
  const { colors } = useTheme();
  if (state === "saved") return null;
  const { text, icon, color, live } = SHOWN[state];
  // `accessible` joins icon and text into one element, read as, for example, "文档保存失败".
  return (
    <View accessible role="status" aria-live={live} aria-label={`文档${text}`} style={styles.row}>
      <AppIcon name={icon} size={15} color={colors[color]} />
      <Text numberOfLines={1} style={[styles.text, { color: colors[color] }]}>
        {text}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: "row", flexShrink: 0, alignItems: "center", gap: spacing.xxs },
  text: { ...typography.caption, fontSize: 11 },
});
