import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { Keyboard, ScrollView, StyleSheet } from "react-native";
import { InertView } from "@/ui/kit/modals/inert-view";
import { getWorkspaceModeAfterDrag, getWorkspacePageOffset, type WorkspaceMode } from "./modes";
import { useReduceMotion } from "./use-reduce-motion";

export interface WorkspacePagerProps {
  readonly chat: ReactNode;
  readonly writing: ReactNode;
  readonly mode: WorkspaceMode;
  /** Called when a drag ends on the other page. */
  readonly onChangeMode: (mode: WorkspaceMode) => void;
}

/** Two pages side by side. It follows `mode`, and a finger that drags at least a third across. */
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

  return (
    <ScrollView
      ref={scrollRef}
      horizontal
      directionalLockEnabled
      nestedScrollEnabled
      bounces={false}
      overScrollMode="never"
      showsHorizontalScrollIndicator={false}
      decelerationRate="fast"
      scrollEventThrottle={16}
      scrollsToTop={false}
      scrollsChildToFocus={false}
      automaticallyAdjustKeyboardInsets={false}
      contentInsetAdjustmentBehavior="never"
      keyboardShouldPersistTaps="handled"
      style={styles.pager}
      onLayout={({ nativeEvent }) => {
        const { width } = nativeEvent.layout;
        if (width > 0) setPageWidth(width);
      }}
      onScrollBeginDrag={() => {
        position.current.dragFrom = position.current.mode;
        Keyboard.dismiss();
      }}
      onScrollEndDrag={({ nativeEvent }) => {
        const from = position.current.dragFrom ?? position.current.mode;
        position.current.dragFrom = null;
        const offset = nativeEvent.contentOffset.x;
        position.current.offset = offset;
        settleOn(getWorkspaceModeAfterDrag(from, offset, pageWidth), animated);
      }}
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
  );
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
