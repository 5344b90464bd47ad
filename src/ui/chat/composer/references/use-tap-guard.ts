/*
 * Records where a touch began and marks it as cancelled once it moves too far, is taken over, or
 * the list drags or glides. The scrollProps belong on the list, and a button asks isTap when it is
 * pressed, before the next touch start replaces the record.
 */
import { useRef } from "react";
import type { GestureResponderEvent } from "react-native";

const MAX_TAP_DISTANCE = 8;

/** Tells a tap on a button in a scrolling list from a touch that scrolls the list or stops it. */
export function useTapGuard() {
  const touch = useRef({ x: 0, y: 0, cancelled: false, momentum: false });
  const cancel = () => {
    touch.current.cancelled = true;
  };
  return {
    isTap: () => !touch.current.cancelled,
    scrollProps: {
      onTouchStart: (event: GestureResponderEvent) => {
        const { momentum } = touch.current;
        // A touch that lands while the list still glides is cancelled from the start, since it
        // stops the list. The momentum flag is carried over because only the end event may clear
        // it.
        touch.current = { ...pointOf(event), cancelled: momentum, momentum };
      },
      onTouchMove: (event: GestureResponderEvent) => {
        const { x, y } = pointOf(event);
        // Moving 6 across and 6 down is about 8.5 and cancels; 5 and 5 is about 7.1 and still
        // counts as a tap.
        if (Math.hypot(x - touch.current.x, y - touch.current.y) > MAX_TAP_DISTANCE) cancel();
      },
      onTouchCancel: cancel,
      onScrollBeginDrag: cancel,
      onMomentumScrollBegin: () => {
        touch.current.momentum = true;
        cancel();
      },
      onMomentumScrollEnd: () => {
        touch.current.momentum = false;
      },
    },
  };
}

function pointOf({ nativeEvent }: GestureResponderEvent) {
  const { pageX, pageY } = nativeEvent.changedTouches[0] ?? nativeEvent;
  return { x: pageX, y: pageY };
}
