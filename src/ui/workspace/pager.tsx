import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { Gesture, GestureDetector, GestureHandlerRootView } from "react-native-gesture-handler";
import { InertView } from "@/ui/kit/modals/inert-view";
import { useReduceMotion } from "@/ui/kit/use-reduce-motion";
import { getWorkspaceModeAfterDrag, getWorkspacePageOffset, type WorkspaceMode } from "./modes";

export interface WorkspacePagerProps {
  readonly chat: ReactNode;
  readonly writing: ReactNode;
  readonly mode: WorkspaceMode;
  /** Called when a drag ends on the other page. */
  readonly onChangeMode: (mode: WorkspaceMode) => void;
}

/** Above Android's touch slop, so that a table or a code block that scrolls sideways is first. */
const DRAG_SLOP = 16;

/**
 * Two pages side by side. It follows `mode`, and a finger that drags at least a third across.
 *
 * A gesture handler moves the scroll view, which would never get a touch that begins on a long text.
 */
export function WorkspacePager({ chat, writing, mode, onChangeMode }: WorkspacePagerProps) {
  const scrollRef = useRef<ScrollView>(null);
  const [pageWidth, setPageWidth] = useState(0);
  const animated = useReduceMotion() !== true;
  const position = useRef<Position>({
    mode,
    pageWidth: 0,
    offset: 0,
    dragFrom: null,
    animating: false,
  });

  const scrollTo = (to: WorkspaceMode, withAnimation: boolean) => {
    const x = getWorkspacePageOffset(to, pageWidth);
    // A scroll of zero distance fires no event that would clear the flag.
    position.current.animating = withAnimation && Math.abs(position.current.offset - x) > 1;
    scrollRef.current?.scrollTo({ x, y: 0, animated: withAnimation });
  };

  const settleOn = (settled: WorkspaceMode, withAnimation: boolean) => {
    scrollTo(settled, withAnimation);
    if (settled === position.current.mode) return;
    position.current.mode = settled; // first, or the new `mode` prop would scroll again
    onChangeMode(settled);
  };

  /** Reverts any scroll that neither a drag nor the pager itself started. */
  const stayOnPage = (offset: number) => {
    position.current.offset = offset;
    const { mode: settled, dragFrom, animating } = position.current;
    if (dragFrom !== null) return;
    const isInPlace = Math.abs(offset - getWorkspacePageOffset(settled, pageWidth)) <= 1;
    if (isInPlace) position.current.animating = false;
    else if (!animating) settleOn(settled, false);
  };

  const syncWithProps = useEffectEvent(() => {
    const isOtherMode = position.current.mode !== mode;
    const isOtherWidth = position.current.pageWidth !== pageWidth;
    position.current.mode = mode;
    position.current.pageWidth = pageWidth;
    if (isOtherMode || isOtherWidth) scrollTo(mode, isOtherMode && animated);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the effect event reads both
  useEffect(() => syncWithProps(), [mode, pageWidth]);

  // The keyboard closes only when the page turns: the finger may just be placing the caret.
  const beginDrag = () => {
    position.current.dragFrom = position.current.mode;
  };
  const dragBy = (distance: number) => {
    const start = getWorkspacePageOffset(position.current.mode, pageWidth);
    const x = Math.max(0, Math.min(start - distance, pageWidth));
    position.current.offset = x;
    scrollRef.current?.scrollTo({ x, y: 0, animated: false });
  };
  const endDrag = (distance: number) => {
    const from = position.current.dragFrom ?? position.current.mode;
    position.current.dragFrom = null;
    const offset = getWorkspacePageOffset(from, pageWidth) - distance;
    settleOn(getWorkspaceModeAfterDrag(from, offset, pageWidth), animated);
  };
  const swipe = useSidewaysDrag(beginDrag, dragBy, endDrag);

  return (
    <GestureHandlerRootView style={styles.pager}>
      <GestureDetector gesture={swipe}>
        <View
          collapsable={false}
          style={styles.pager}
          onLayout={({ nativeEvent }) => {
            const { width } = nativeEvent.layout;
            if (width > 0) setPageWidth(width);
          }}
        >
          <ScrollView
            ref={scrollRef}
            horizontal
            scrollEnabled={false}
            bounces={false}
            overScrollMode="never"
            showsHorizontalScrollIndicator={false}
            scrollEventThrottle={16}
            scrollsToTop={false}
            scrollsChildToFocus={false}
            automaticallyAdjustKeyboardInsets={false}
            contentInsetAdjustmentBehavior="never"
            keyboardShouldPersistTaps="handled"
            style={styles.pager}
            onMomentumScrollEnd={({ nativeEvent }) => {
              position.current.animating = false;
              stayOnPage(nativeEvent.contentOffset.x);
            }}
            onScroll={({ nativeEvent }) => stayOnPage(nativeEvent.contentOffset.x)}
          >
            <InertView inert={mode !== "chat"} style={{ width: pageWidth }}>
              {chat}
            </InertView>
            <InertView inert={mode !== "writing"} style={{ width: pageWidth }}>
              {writing}
            </InertView>
          </ScrollView>
        </View>
      </GestureDetector>
    </GestureHandlerRootView>
  );
}

/** The distances say how far the finger is to the right of where it began; 0 for a cancelled drag. */
function useSidewaysDrag(
  onBegin: () => void,
  onMove: (distance: number) => void,
  onEnd: (distance: number) => void,
) {
  return Gesture.Pan()
    .runOnJS(true)
    .withTestId("workspace-pager")
    .maxPointers(1)
    .activeOffsetX([-DRAG_SLOP, DRAG_SLOP])
    .failOffsetY([-DRAG_SLOP, DRAG_SLOP])
    .onStart(onBegin)
    .onUpdate(({ translationX }) => onMove(translationX))
    .onEnd(({ translationX }, isReleased) => onEnd(isReleased ? translationX : 0));
}

/** Scroll state, kept in a ref so that it causes no re-render. */
interface Position {
  /** The page that was last scrolled to or reported. */
  mode: WorkspaceMode;
  pageWidth: number;
  offset: number;
  dragFrom: WorkspaceMode | null;
  animating: boolean;
}

const styles = StyleSheet.create({ pager: { flex: 1 } });
