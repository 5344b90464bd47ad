/*
 * Places the composer at the bottom of the page, with the reference menu above it or the accessory
 * over it. Three measured heights drive this: they limit the menu and the accessory, and tell the
 * host how much room to keep free under the messages.
 */
import { type ReactNode, useEffect, useState } from "react";
import { type LayoutChangeEvent, StyleSheet, View } from "react-native";
import { InertView } from "@/ui/kit/modals/inert-view";
import { spacing } from "@/ui/theme/design-tokens";
import { ComposerReferenceMenu, type ComposerReferenceMenuProps } from "./references/menu";

interface ConversationComposerLayoutProps {
  readonly children: ReactNode;
  readonly referenceMenu: ComposerReferenceMenuProps | null;
  /** Shown in the composer's place. */
  readonly accessory: ReactNode;
  /** Receives the height that the page must keep free under its messages. */
  readonly onHeightChange: (height: number) => void;
}

const MENU_MAX_HEIGHT = 320;

/** Lies over the whole page, so that the menu and the accessory may use its height. */
export function ConversationComposerLayout({
  children,
  referenceMenu,
  accessory,
  onHeightChange,
}: ConversationComposerLayoutProps) {
  const [pageHeight, onPageLayout] = useMeasuredHeight();
  const [contentHeight, onContentLayout] = useMeasuredHeight();
  const [accessoryHeight, onAccessoryLayout] = useMeasuredHeight();
  // The covered composer stays mounted, inert and invisible, so its state and its measured height
  // survive until the accessory is gone.
  const isCovered = Boolean(accessory);
  // The subtracted gap is the one the menu leaves above the composer. On a page of 700 with a
  // composer of 120, the 320 applies; on a page of 300, 180 less the gap remains. Before the first
  // layout the result is negative, and the menu isn't drawn.
  const menuHeight = Math.min(MENU_MAX_HEIGHT, pageHeight - contentHeight - spacing.sm);

  // A question must not cover the end of the reply that it asks about.
  const reservedHeight = isCovered ? accessoryHeight : contentHeight;
  useEffect(() => {
    // Zero means not measured yet, so the host keeps the height it had and the messages don't
    // jump.
    if (reservedHeight > 0) onHeightChange(reservedHeight);
  }, [reservedHeight, onHeightChange]);

  return (
    <View style={styles.overlay} onLayout={onPageLayout}>
      <InertView inert={isCovered} style={isCovered && styles.invisible}>
        <View onLayout={onContentLayout}>{children}</View>
      </InertView>
      {referenceMenu && !isCovered && menuHeight > 0 && (
        <ComposerReferenceMenu {...referenceMenu} maxHeight={menuHeight} bottom={contentHeight} />
      )}
      {isCovered && (
        <View
          style={[styles.accessory, pageHeight > 0 && { maxHeight: pageHeight - spacing.sm }]}
          onLayout={onAccessoryLayout}
        >
          {accessory}
        </View>
      )}
    </View>
  );
}

function useMeasuredHeight() {
  const [height, setHeight] = useState(0);
  const onLayout = (event: LayoutChangeEvent) => setHeight(event.nativeEvent.layout.height);
  return [height, onLayout] as const;
}

/**
 * With box-none the overlay itself takes no touches, so the messages beneath it can still be
 * scrolled and pressed.
 */
const styles = StyleSheet.create({
  overlay: {
    position: "absolute",
    inset: 0,
    justifyContent: "flex-end",
    pointerEvents: "box-none",
  },
  invisible: { opacity: 0 },
  accessory: {
    position: "absolute",
    left: 0,
    right: 0,
    bottom: 0,
    maxHeight: "100%",
    paddingHorizontal: spacing.md,
    paddingBottom: spacing.sm,
  },
});
