import { type RefObject, useEffect, useRef, useState } from "react";
import { Keyboard } from "react-native";
import { type EditorInput, enableEditorInputIme } from "@/ui/editor/input";
import { TapRecognizer, type TouchPoint } from "./tap-recognizer";

interface TouchEventLike {
  readonly nativeEvent: {
    readonly touches: ArrayLike<unknown>;
    readonly changedTouches: ArrayLike<TouchPoint>;
  };
}

interface PointerEventLike {
  readonly nativeEvent: TouchPoint & { readonly pointerType: string };
}

/**
 * Lets the author scroll and read without a keyboard, and type after a real tap.
 *
 * The field gets every touch as usual and places its caret itself; this only decides when the caret
 * shows and the keyboard opens.
 */
export function useEditorTapToFocus(
  inputRef: RefObject<EditorInput | null>,
  enabled: boolean,
  documentKey: string,
) {
  const [state, setState] = useState({ enabled, documentKey, editing: false });
  const isUnchanged = state.enabled === enabled && state.documentKey === documentKey;
  if (!isUnchanged) setState({ enabled, documentKey, editing: false });
  const editing = isUnchanged && enabled && state.editing;

  const [taps] = useState(() => new TapRecognizer());
  /** Reset when editing starts, so that a late hide event of the previous keyboard is ignored. */
  const isKeyboardUp = useRef(false);

  const beginEditing = () => {
    if (!enabled || editing) return;
    isKeyboardUp.current = false;
    setState({ enabled, documentKey, editing: true });
  };
  const endEditing = () => {
    taps.reset();
    setState((last) => (last.editing ? { ...last, editing: false } : last));
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: also runs when the document changes
  useEffect(() => {
    if (!editing) {
      taps.reset();
      inputRef.current?.blur();
      return;
    }
    const frame = requestAnimationFrame(() => enableEditorInputIme(inputRef.current));
    return () => cancelAnimationFrame(frame);
  }, [editing, enabled, documentKey, inputRef, taps]);

  useEffect(() => {
    const subscriptions = [
      Keyboard.addListener("keyboardDidShow", () => {
        isKeyboardUp.current = true;
      }),
      Keyboard.addListener("keyboardDidHide", () => {
        if (isKeyboardUp.current) inputRef.current?.blur(); // which ends the editing
      }),
    ];
    return () => {
      for (const subscription of subscriptions) subscription.remove();
    };
  }, [inputRef]);

  const arm = (at: TouchPoint) => {
    if (enabled && !editing) taps.armGesture(at, Date.now());
  };
  const release = (at: TouchPoint) => {
    if (taps.releaseGesture(at, Date.now())) beginEditing();
  };
  const withFinger =
    (handle: (at: TouchPoint) => void, others: number) => (event: TouchEventLike) => {
      const { touches, changedTouches } = event.nativeEvent;
      const finger = changedTouches[0];
      if (finger && touches.length === others) handle(finger);
      else taps.cancel();
    };
  const withMouse = (handle: (at: TouchPoint) => void) => (event: PointerEventLike) => {
    if (event.nativeEvent.pointerType === "mouse") handle(event.nativeEvent);
  };

  return {
    beginEditing,
    editing,
    inputProps: {
      showSoftInputOnFocus: editing,
      caretHidden: !editing,
      onTouchStart: withFinger(arm, 1),
      onTouchMove: withFinger((at) => taps.noteMovement(at), 1),
      onTouchEnd: withFinger(release, 0),
      onTouchCancel: () => taps.cancel(),
      onPointerDown: withMouse(arm),
      onPointerMove: withMouse((at) => taps.noteMovement(at)),
      onPointerUp: withMouse(release),
      onPointerCancel: () => taps.cancel(),
      onKeyPress: beginEditing,
      onAccessibilityTap: beginEditing,
      onScroll: () => taps.noteScroll(Date.now()),
      onBlur: endEditing,
    },
  };
}

export type TapToTypeProps = ReturnType<typeof useEditorTapToFocus>["inputProps"];
