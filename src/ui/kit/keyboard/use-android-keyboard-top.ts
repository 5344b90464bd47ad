/*
 * Connects the keyboard tracker to the live device and keeps its latest result as React state.
 * Events from the keyboard library, React Native, the app's state and the screen's dimensions all
 * feed one tracker, which lives as long as the component is mounted.
 */
import { useEffect, useState } from "react";
import { AppState, Dimensions, Keyboard } from "react-native";
import { KeyboardEvents } from "react-native-keyboard-controller";
import { KeyboardTop } from "./top-edge";

/** The top edge of the soft keyboard from the top of the screen, or null while it is hidden. */
export function useAndroidKeyboardTop(): number | null {
  // Read at the first render, so a keyboard that is already open counts before any event arrives.
  const [top, setTop] = useState(() => Keyboard.metrics()?.screenY ?? null);
  useEffect(() => {
    const keyboard = new KeyboardTop(
      {
        metrics: () => Keyboard.metrics(),
        isVisible: () => Keyboard.isVisible(),
        // The whole screen, not the window, because keyboard frames are compared with this height.
        screenHeight: () => Dimensions.get("screen").height,
        now: () => Date.now(),
      },
      setTop,
    );
    const subscriptions = [
      KeyboardEvents.addListener("keyboardWillShow", keyboard.shown),
      KeyboardEvents.addListener("keyboardDidShow", keyboard.shown),
      KeyboardEvents.addListener("keyboardDidHide", keyboard.hidden),
      Keyboard.addListener("keyboardDidShow", (event) =>
        keyboard.systemShowed(event.endCoordinates),
      ),
      Keyboard.addListener("keyboardDidHide", keyboard.systemHid),
      AppState.addEventListener("change", (state) => {
        if (state === "active") keyboard.appReturned();
      }),
      Dimensions.addEventListener("change", ({ screen }) => keyboard.screenChanged(screen.height)),
    ];
    // Removes all the listeners, so the old tracker can no longer set state.
    return () => {
      for (const subscription of subscriptions) subscription.remove();
    };
  }, []);
  return top;
}
