/*
 * Draws the bar above the workspace: the drawer button on the left, the mode tabs in the middle,
 * and history and new conversation on the right. It holds no state; the parent passes the mode and
 * what is open, and each press goes back through a callback. The selected tab therefore changes
 * only once the parent passes a new `mode`.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { BarButton } from "@/ui/kit/controls/bar-button";
import { control, radii, spacing } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { WORKSPACE_MODES, type WorkspaceMode } from "./modes";

interface WorkspaceHeaderProps {
  readonly mode: WorkspaceMode;
  readonly drawerOpen: boolean;
  readonly historyOpen: boolean;
  /**
   * False disables the button for a new conversation but leaves it in place, so the bar does not
   * shift.
   */
  readonly canStartNewConversation: boolean;
  readonly onChangeMode: (mode: WorkspaceMode) => void;
  readonly onOpenDrawer: () => void;
  readonly onOpenHistory: () => void;
  readonly onNewConversation: () => void;
}

/**
 * Keyed by mode: the tabs come from `WORKSPACE_MODES`, in its order, so a mode added there needs a
 * label here.
 */
const MODE_LABELS = { chat: "聊天", writing: "写作" } as const;

export function WorkspaceHeader({
  mode,
  drawerOpen,
  historyOpen,
  canStartNewConversation,
  onChangeMode,
  onOpenDrawer,
  onOpenHistory,
  onNewConversation,
}: WorkspaceHeaderProps) {
  const styles = useStyles();
  return (
    <View style={styles.header}>
      <View style={styles.side}>
        <BarButton
          strong
          icon="menu"
          iconSize={22}
          label="打开导航"
          expanded={drawerOpen}
          onPress={onOpenDrawer}
        />
      </View>
      <View role="tablist" style={styles.tabs}>
        {WORKSPACE_MODES.map((one) => (
          <ModeTab
            key={one}
            label={MODE_LABELS[one]}
            mode={one}
            selected={one === mode}
            onPress={onChangeMode}
          />
        ))}
      </View>
      <View style={styles.side}>
        <BarButton
          strong
          icon="history"
          label="历史对话"
          expanded={historyOpen}
          onPress={onOpenHistory}
        />
        <BarButton
          strong
          icon="new-conversation"
          label="新建对话"
          disabled={!canStartNewConversation}
          onPress={onNewConversation}
        />
      </View>
    </View>
  );
}

interface ModeTabProps {
  readonly label: string;
  readonly mode: WorkspaceMode;
  readonly selected: boolean;
  /**
   * Also called for the tab that is already selected, so the handler has to accept the current
   * mode.
   */
  readonly onPress: (mode: WorkspaceMode) => void;
}

/**
 * The tab passes its own mode to `onPress`, which lets all tabs share one handler.
 */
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

/**
 * Both sides are two touch targets wide although the left holds one button; equal sides keep the
 * tabs in the middle of the bar. The indicator is positioned absolutely, so selecting a tab does
 * not move its label. It is centred by the tab's `alignItems`: in a tab of 62, its width of 18
 * leaves 22 on either side.
 */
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
