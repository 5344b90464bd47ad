/*
 * Opens a modal window with a panel placed beside an anchor view. Placing takes several passes:
 * the container reports its size, an effect measures container and anchor, and the computed
 * position goes into state. Only then is the panel drawn and the window told that it is ready. A
 * new size, new insets or a moving Android keyboard start the measuring again, while the panel
 * stays at its last position.
 */
import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { frameInWindow } from "@/ui/kit/frame-in-window";
import { useAndroidKeyboardTop } from "@/ui/kit/keyboard/use-android-keyboard-top";
import { ModalBackdrop } from "@/ui/kit/modals/backdrop";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalWindow } from "@/ui/kit/modals/window";
import { radii } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import {
  type ContainerSize,
  FORM_POPOVER_MINIMUM_WIDTH,
  type FormPopoverPosition,
  getFormPopoverPosition,
} from "./popover-position";

interface FormPopoverProps {
  /**
   * Must point to a mounted view when the container has been laid out; without one no position is
   * set and the panel doesn't appear.
   */
  readonly anchorRef: RefObject<View | null>;
  readonly children: ReactNode;
  /** The accessibility label of the backdrop. */
  readonly closeLabel: string;
  /** What a screen reader says when the panel opens. */
  readonly label?: string | undefined;
  /** 0 for a list exactly as wide as its anchor. */
  readonly minimumWidth?: number;
  /** False when the content brings its own scrolling list. */
  readonly scrollable?: boolean;
  readonly onClose: () => void;
}

/** A panel beside the control that opened it. */
export function FormPopover({
  anchorRef,
  children,
  closeLabel,
  label,
  minimumWidth = FORM_POPOVER_MINIMUM_WIDTH,
  scrollable = true,
  onClose,
}: FormPopoverProps) {
  const styles = useStyles();
  const insets = useSafeAreaInsets();
  const containerRef = useRef<View>(null);
  // Null until the first layout event, which holds back the measuring.
  const [size, setSize] = useState<ContainerSize | null>(null);
  const [position, setPosition] = useState<FormPopoverPosition | null>(null);
  const keyboardTop = useAndroidKeyboardTop();

  // biome-ignore lint/correctness/useExhaustiveDependencies: a closing keyboard moves the anchor
  useEffect(() => {
    // Measuring is asynchronous, so an older run may finish after a newer one. Its cleanup clears
    // this flag, and the late result is dropped.
    let current = true;
    const place = async (container: View, anchorView: View, containerSize: ContainerSize) => {
      const origin = await frameInWindow(container);
      const frame = await frameInWindow(anchorView);
      // Both frames are relative to the window, but the position must be relative to the
      // container. With the container at y 24 and the anchor at y 124, the anchor's y becomes 100.
      const anchor = { ...frame, x: frame.x - origin.x, y: frame.y - origin.y };
      if (current) {
        setPosition(getFormPopoverPosition(anchor, containerSize, insets, minimumWidth));
      }
    };
    if (size && containerRef.current && anchorRef.current) {
      void place(containerRef.current, anchorRef.current, size);
    }
    // Runs before the next placing and on unmounting, so neither is followed by a stale
    // `setPosition`.
    return () => {
      current = false;
    };
  }, [anchorRef, size, insets, minimumWidth, keyboardTop]);

  // The container must stay a real native view to be measured, hence `collapsable={false}`. The
  // backdrop comes before the panel, so the panel lies on top and presses on it don't close the
  // window. The children mount only once there is a position.
  return (
    <ModalWindow label={label} animation="none" ready={position !== null} onClose={onClose}>
      <View
        ref={containerRef}
        collapsable={false}
        onLayout={({ nativeEvent: { layout } }) => setSize(layout)}
        style={layout.container}
      >
        <ModalBackdrop label={closeLabel} onPress={onClose} />
        {position !== null && (
          <View testID="popover" onAccessibilityEscape={onClose} style={[styles.panel, position]}>
            {scrollable ? (
              <ScrollView nestedScrollEnabled keyboardShouldPersistTaps="handled">
                {children}
              </ScrollView>
            ) : (
              children
            )}
            <DoubleTapGuard />
          </View>
        )}
      </View>
    </ModalWindow>
  );
}

/**
 * Fills the window, so that the reported size is the whole room the panel can use.
 */
const layout = StyleSheet.create({ container: { flex: 1 } });

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    panel: {
      position: "absolute",
      overflow: "hidden",
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.md,
      backgroundColor: colors.surface,
      // The cards underneath have the same background and border, so it needs a shadow.
      boxShadow: [
        { offsetX: 0, offsetY: 4, blurRadius: 24, color: colors.backdrop, spreadDistance: -4 },
      ],
    },
  }),
);
