import { Gesture, type GestureTouchEvent } from "react-native-gesture-handler";
import type { TapToTypeProps } from "./use-editor-tap-to-focus";

type TouchHandlers = Pick<TapToTypeProps, `onTouch${"Start" | "Move" | "End" | "Cancel"}`>;

/**
 * Android's field keeps every touch when its text can scroll, also a sideways one. Under a native
 * gesture it shares them with the pager. React's touch events then stop, so the gesture reports them.
 */
export function fieldTouchGesture(handlers: TouchHandlers) {
  return Gesture.Native()
    .runOnJS(true)
    .shouldCancelWhenOutside(false)
    .withTestId("writing-field")
    .onTouchesDown((event) => handlers.onTouchStart(asTouchEvent(event)))
    .onTouchesMove((event) => handlers.onTouchMove(asTouchEvent(event)))
    .onTouchesUp((event) => handlers.onTouchEnd(asTouchEvent(event)))
    .onTouchesCancelled(() => handlers.onTouchCancel());
}

function asTouchEvent({ numberOfTouches, changedTouches }: GestureTouchEvent) {
  const points = changedTouches.map((touch) => ({
    pageX: touch.absoluteX,
    pageY: touch.absoluteY,
  }));
  return { nativeEvent: { touches: { length: numberOfTouches }, changedTouches: points } };
}
