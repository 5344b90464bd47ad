import { Gesture, type GestureTouchEvent } from "react-native-gesture-handler";
import type { TapToTypeProps } from "./use-editor-tap-to-focus";

type TouchHandlers = Pick<TapToTypeProps, `onTouch${"Start" | "Move" | "End" | "Cancel"}`>;

/** Android's own long press, which selects a word, comes no earlier. */
const LONG_PRESS_MS = 400;

/**
 * Android's field keeps every touch when its text can scroll, also a sideways one. Under a native
 * gesture it shares them with the pager. React's touch events then stop, so the gesture reports them.
 *
 * The long press does nothing itself, but from then on the finger selects text and turns no page.
 */
export function fieldTouchGesture(handlers: TouchHandlers) {
  const touches = Gesture.Native()
    .runOnJS(true)
    .shouldCancelWhenOutside(false)
    .withTestId("writing-field")
    .onTouchesDown((event) => handlers.onTouchStart(asTouchEvent(event)))
    .onTouchesMove((event) => handlers.onTouchMove(asTouchEvent(event)))
    .onTouchesUp((event) => handlers.onTouchEnd(asTouchEvent(event)))
    .onTouchesCancelled(() => handlers.onTouchCancel());
  const selecting = Gesture.LongPress().runOnJS(true).minDuration(LONG_PRESS_MS);
  return Gesture.Simultaneous(touches, selecting);
}

function asTouchEvent({ numberOfTouches, changedTouches }: GestureTouchEvent) {
  const points = changedTouches.map((touch) => ({
    pageX: touch.absoluteX,
    pageY: touch.absoluteY,
  }));
  return { nativeEvent: { touches: { length: numberOfTouches }, changedTouches: points } };
}
