/*
 * Builds the drawer's content from top to bottom: brand bar, create menu and team row, works, and
 * footer. Creating or opening a work goes through useWorkOpening, which is given the callbacks for
 * closing the drawer and opening the assistant; the other actions go straight to the parent's
 * callbacks. The controls and the notice follow a delayed copy of the busy flag. The works are
 * left out of the first render and filled in by a deferred one.
 */
import { useDeferredValue } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { isRunActive, isSyncPending } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useDelayedFlag } from "@/ui/kit/use-delayed-flag";
import type { LibraryDrawerActions } from "@/ui/libraries/drawer/use-actions";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { WorkspaceCreateMenu } from "@/ui/workspace/projects/create-menu";
import type { TreeEvents } from "@/ui/workspace/tree/events";
import { WorkspaceDrawerFooter } from "./footer";
import { DrawerIconButton } from "./icon-button";
import type { DrawerFeature } from "./more-features";
import { DrawerRow } from "./row";
import { useWorkOpening } from "./use-work-opening";
import { DrawerWorks } from "./works";

interface WorkspaceDrawerPanelProps {
  readonly busy: boolean;
  readonly libraryActions: LibraryDrawerActions;
  readonly onClose: () => void;
  readonly onOpenAssistant: () => void;
  /**
   * Taken from the tree's own event type, so the two signatures can't drift apart.
   */
  readonly onOpenProjectActions: TreeEvents["onOpenProjectActions"];
  readonly onOpenAgentTeams: () => void;
  readonly onOpenFeature: (feature: DrawerFeature) => void;
  readonly onOpenSettings: () => void;
}

/** The drawer's content, mounted on each opening. */
export function WorkspaceDrawerPanel({
  busy,
  libraryActions,
  onClose,
  onOpenAssistant,
  onOpenProjectActions,
  onOpenAgentTeams,
  onOpenFeature,
  onOpenSettings,
}: WorkspaceDrawerPanelProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const insets = useSafeAreaInsets();
  // Gets `busy` itself rather than the delayed copy. While the copy lags behind, the controls
  // still look enabled, and a press then reaches this hook with the current state.
  const { createWork, openDocument, openWork } = useWorkOpening(busy, onClose, onOpenAssistant);
  // The create menu, the notice and the works all use this one flag, so they change their look
  // together.
  const looksBusy = useDelayedFlag(busy);
  // The second argument is the value for the first render, so that one has false; React then
  // renders again with true at a lower priority. Until then an empty view with the same flex holds
  // the place of the works and keeps the footer at the bottom.
  const showsWorks = useDeferredValue(true, false); // paint the panel first, the works after

  // There is no right inset, because the panel lies against the left edge of the screen and its
  // right side borders on the page.
  const safeArea = {
    paddingTop: insets.top,
    paddingBottom: insets.bottom,
    paddingLeft: insets.left,
  };
  // Presented as a modal dialog, so the focus has to move inside: the close button takes it on
  // mount. The `void` in the handlers drops the results of the opening calls, so the children get
  // callbacks that return nothing.
  return (
    <View aria-modal role="dialog" aria-label="导航" style={[styles.panel, safeArea]}>
      <View style={styles.brand}>
        <View style={styles.mark}>
          <AppIcon name="logo" size={18} color={colors.onNeutral} />
        </View>
        <Text numberOfLines={1} style={styles.name}>
          Quillmere
        </Text>
        <DrawerIconButton focusOnMount icon="close" label="关闭导航" onPress={onClose} />
      </View>
      <View style={styles.navigation}>
        <WorkspaceCreateMenu
          presentation="row"
          disabled={looksBusy}
          onCreateWorkspace={(request) => void createWork(request)}
        />
        <DrawerRow
          icon="sparkles"
          label="智能体团队"
          subtitle="配置团队与协作成员"
          onPress={onOpenAgentTeams}
        />
      </View>
      {looksBusy && <BlockedNotice />}
      {showsWorks ? (
        <DrawerWorks
          busy={looksBusy}
          libraryActions={libraryActions}
          onCreateWorkspace={(request) => void createWork(request)}
          onOpenDocument={(projectId, documentId) => void openDocument(projectId, documentId)}
          onOpenFeature={onOpenFeature}
          onOpenWork={(projectId) => void openWork(projectId)}
          onOpenProjectActions={onOpenProjectActions}
        />
      ) : (
        <View style={styles.works} />
      )}
      <WorkspaceDrawerFooter onOpenSettings={onOpenSettings} />
    </View>
  );
}

/** Why no text can be opened or changed for now; a brief change needs no words. */
function BlockedNotice() {
  const styles = useStyles();
  // Subscribes here rather than in the panel, so a change of these flags alone needs only the
  // notice to render again.
  const isRunning = useAppStore(isRunActive);
  const isSyncing = useAppStore(isSyncPending);
  // The panel can be busy for a reason other than these two, and then nothing is said. If both
  // hold, the text about the run wins.
  if (!isRunning && !isSyncing) return null;
  return (
    <Text role="status" style={styles.notice}>
      {isRunning ? "智能体运行中，结束后可切换文稿。" : "正在同步，完成后可切换文稿。"}
    </Text>
  );
}

/**
 * The brand bar's right padding gives up half of what the touch target has beyond the visible icon
 * button, so that the visible button, not its target, ends at the usual spacing. If the target
 * were 48 and the button 40, the padding would shrink by 4. The name takes the free width and
 * pushes the close button to the edge.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    panel: {
      flex: 1,
      backgroundColor: colors.surfaceMuted,
      borderRightWidth: StyleSheet.hairlineWidth,
      borderRightColor: colors.border,
    },
    brand: {
      minHeight: 64,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingLeft: spacing.xl,
      paddingRight: spacing.md - (control.minimumTouchTarget - control.iconButton) / 2,
    },
    mark: {
      width: 30,
      height: 30,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.sm,
      backgroundColor: colors.neutralSolid,
    },
    name: { ...typography.title, flex: 1, color: colors.ink },
    navigation: {
      paddingHorizontal: spacing.md,
      paddingBottom: spacing.xs,
      borderBottomWidth: StyleSheet.hairlineWidth, // the works scroll away under it
      borderBottomColor: colors.border,
    },
    notice: {
      ...typography.caption,
      paddingHorizontal: spacing.xl,
      paddingVertical: spacing.sm,
      color: colors.muted,
    },
    works: { flex: 1 },
  }),
);
