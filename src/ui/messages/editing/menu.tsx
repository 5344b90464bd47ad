/*
 * Shows a small menu beside a message bubble, to copy the message or start an edit. Placing it
 * takes several passes: the root view reports its frame on layout, then the bubble is measured in
 * the window, and both frames with the menu's own size give the position. Until there is one, the
 * menu is laid out but transparent, and the window is told that it isn't ready.
 */
import { useEffect, useState } from "react";
import { Keyboard, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppButton } from "@/ui/kit/controls/app-button";
import { type Frame, frameInWindow } from "@/ui/kit/frame-in-window";
import { ModalBackdrop } from "@/ui/kit/modals/backdrop";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalWindow } from "@/ui/kit/modals/window";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useCopy } from "@/ui/messages/use-copy";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { messageMenuPosition, messageMenuWidth } from "./menu-position";

interface UserMessageMenuProps {
  /** The message's bubble. */
  readonly anchor: View;
  /** Why the message can't be edited now. */
  readonly editRefusal: string | null;
  /** Resolves to true when the message was copied. */
  readonly onCopy: () => Promise<boolean>;
  readonly onEdit: () => void;
  readonly onClose: () => void;
}

/**
 * A first guess, replaced once the menu reports its real height: one touch target, the padding
 * above and below, and 2 for the two borders. A refusal text makes the menu taller than this.
 */
const HEIGHT_BEFORE_LAYOUT = control.minimumTouchTarget + 2 * spacing.xxs + 2;

export function ConversationUserMessageMenu({
  anchor,
  editRefusal,
  onCopy,
  onEdit,
  onClose,
}: UserMessageMenuProps) {
  const styles = useStyles();
  const toast = useAppToast();
  const insets = useSafeAreaInsets();
  const window = useWindowDimensions();
  // Null until the first layout. While it is null the bubble isn't measured, so no position can be
  // worked out.
  const [root, setRoot] = useState<Frame | null>(null);
  const [height, setHeight] = useState(HEIGHT_BEFORE_LAYOUT);
  const bubble = useBubbleFrame(anchor, root);
  // Grows with the font scale up to the room there is. In a window 360 wide without side insets, a
  // scale of 1.5 gives 300, while a scale of 2 asks for 400 and is cut to 328.
  const width = messageMenuWidth(window.width, window.fontScale, insets);
  // Worked out on each render, so a new height or a resized window moves the menu without further
  // state.
  const position = root && bubble && messageMenuPosition({ root, bubble, insets, width, height });
  const { copy, isCopying } = useCopy(onCopy, () => {
    onClose();
    toast.showSuccess("✓ 已复制消息");
  });
  return (
    <ModalWindow label="消息操作" animation="none" ready={position !== null} onClose={onClose}>
      <View style={styles.root} onLayout={({ nativeEvent }) => setRoot(nativeEvent.layout)}>
        <ModalBackdrop label="关闭消息操作" onPress={onClose} />
        <View
          role="group"
          aria-label="消息操作"
          onLayout={({ nativeEvent }) => setHeight(nativeEvent.layout.height)}
          style={[styles.menu, { width }, position ?? styles.unplaced]}
        >
          <View style={styles.actions}>
            <AppButton
              tone="ghost"
              icon="copy"
              label="复制"
              loading={isCopying}
              style={styles.action}
              onPress={copy}
            />
            <View style={styles.divider} />
            <AppButton
              tone="ghost"
              icon="edit"
              label="编辑"
              disabled={editRefusal !== null || isCopying}
              style={styles.action}
              onPress={onEdit}
            />
          </View>
          {editRefusal !== null && <Text style={styles.refusal}>{editRefusal}</Text>}
          <DoubleTapGuard />
        </View>
      </View>
    </ModalWindow>
  );
}

/** Measured again when the menu's window changes, and when the keyboard has made room for the list. */
function useBubbleFrame(anchor: View, root: Frame | null): Frame | null {
  const [frame, setFrame] = useState<Frame | null>(null);
  useEffect(() => {
    if (root === null) return;
    // A measurement can finish after the anchor or the root has changed, or after the menu has
    // closed. The cleanup clears this flag, so such a late answer can't overwrite a newer frame.
    let isCurrent = true;
    const measure = async () => {
      const measured = await frameInWindow(anchor);
      if (isCurrent) setFrame(measured);
    };
    void measure();
    const keyboardHidden = Keyboard.addListener("keyboardDidHide", () => void measure());
    return () => {
      isCurrent = false;
      keyboardHidden.remove();
    };
  }, [anchor, root]);
  // The last frame is still returned while a new measurement runs, so the menu doesn't disappear
  // in between.
  return frame;
}

/**
 * `unplaced` changes only the opacity: the menu must take part in layout before it has a position,
 * or its height would never be reported.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    root: { flex: 1 },
    menu: {
      position: "absolute",
      padding: spacing.xxs,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
      boxShadow: "0 4px 16px rgba(0, 0, 0, 0.12)",
    },
    unplaced: { opacity: 0 },
    actions: { flexDirection: "row", alignItems: "center" },
    action: { flex: 1, paddingHorizontal: 0 },
    divider: { width: StyleSheet.hairlineWidth, height: 20, backgroundColor: colors.border },
    refusal: {
      ...typography.caption,
      fontWeight: "400",
      paddingHorizontal: spacing.sm,
      paddingBottom: spacing.xxs,
      color: colors.muted,
    },
  }),
);
