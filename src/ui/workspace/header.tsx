import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { control, radii, spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { WorkspaceMode } from "./modes";

interface WorkspaceHeaderProps {
  /** The pages to show as tabs. */
  readonly modes: readonly WorkspaceMode[];
  readonly mode: WorkspaceMode;
  readonly drawerOpen: boolean;
  readonly onChangeMode: (mode: WorkspaceMode) => void;
  readonly onOpenDrawer: () => void;
}

const MODE_LABELS = { chat: "聊天", writing: "写作" } as const;

export function WorkspaceHeader({
  modes,
  mode,
  drawerOpen,
  onChangeMode,
  onOpenDrawer,
}: WorkspaceHeaderProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  return (
    <View style={styles.header}>
      <View style={styles.side}>
        <Pressable
          role="button"
          aria-label="打开导航"
          aria-expanded={drawerOpen}
          hitSlop={4}
          onPress={onOpenDrawer}
          style={({ pressed }) => [styles.iconButton, pressed && styles.pressed]}
        >
          <AppIcon name="menu" size={22} color={colors.ink} />
        </Pressable>
      </View>
      <View role="tablist" style={styles.tabs}>
        {modes.map((one) => (
          <ModeTab
            key={one}
            label={MODE_LABELS[one]}
            mode={one}
            selected={one === mode}
            onPress={onChangeMode}
          />
        ))}
      </View>
      <View style={styles.side} />
    </View>
  );
}

interface ModeTabProps {
  readonly label: string;
  readonly mode: WorkspaceMode;
  readonly selected: boolean;
  readonly onPress: (mode: WorkspaceMode) => void;
}

function ModeTab({ label, mode, selected, onPress }: ModeTabProps) {
  const styles = useStyles();
  return (
    <Pressable
      role="tab"
      aria-selected={selected}
      onPress={() => onPress(mode)}
      style={({ pressed }) => [styles.tab, pressed && styles.pressed]}
    >
      <Text style={[styles.tabLabel, selected && styles.tabLabelSelected]}>{label}</Text>
      {selected && <View style={styles.indicator} />}
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    header: {
      minHeight: 56,
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "space-between",
      paddingHorizontal: spacing.xs,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
      backgroundColor: colors.canvas,
    },
    side: { width: 2 * control.minimumTouchTarget, flexDirection: "row" },
    iconButton: {
      width: control.minimumTouchTarget,
      height: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.md,
    },
    pressed: { opacity: 0.58 },
    tabs: { flexDirection: "row" },
    tab: {
      minWidth: 62,
      minHeight: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
    },
    tabLabel: { fontSize: 13, color: colors.faint },
    tabLabelSelected: { fontWeight: "600", color: colors.ink },
    indicator: {
      position: "absolute",
      bottom: 2,
      width: 18,
      height: 2,
      borderRadius: radii.round,
      backgroundColor: colors.primary,
    },
  }),
);
