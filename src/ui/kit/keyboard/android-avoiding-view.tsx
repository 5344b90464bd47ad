/*
 * Pads a view by the overlap between its measured bottom edge and the keyboard's top edge. Both
 * are state, so a change in either one renders new padding. Layout changes, a new keyboard top and
 * React Native's show event all ask the same debounced measurement for a fresh bottom edge.
 */
import { type ComponentProps, useEffect, useRef, useState } from "react";
import { Keyboard, View } from "react-native";
import { bottomInWindow } from "./bottom-in-window";
import { keyboardOverlap } from "./overlap";
import { useAndroidKeyboardTop } from "./use-android-keyboard-top";

interface AndroidKeyboardAvoidingViewProps extends ComponentProps<typeof View> {
  readonly enabled?: boolean;
  /** Lifts the content further. */
  readonly keyboardVerticalOffset?: number;
}

/** A view that pads its bottom by the height that the soft keyboard covers. */
export function AndroidKeyboardAvoidingView({
  enabled = true,
  keyboardVerticalOffset = 0,
  onLayout,
  style,
  ...view
}: AndroidKeyboardAvoidingViewProps) {
  const ref = useRef<View>(null);
  const keyboardTop = useAndroidKeyboardTop();
  const [bottom, setBottom] = useState(0);
  // The lazy initializer creates one instance per mounted view, so its generation counter survives
  // renders.
  const [measuring] = useState(() => new DebouncedMeasurement(setBottom));

  // biome-ignore lint/correctness/useExhaustiveDependencies: the view may have moved with the keyboard
  useEffect(() => measuring.schedule(ref.current), [measuring, keyboardTop]);
  useEffect(() => {
    const shown = Keyboard.addListener("keyboardDidShow", () => measuring.schedule(ref.current));
    return () => {
      shown.remove();
      // Also discards a measurement still in flight, so no state is set after unmounting.
      measuring.cancel();
    };
  }, [measuring]);

  // A bottom of 800 with an offset of 20 and a keyboard top of 500 gives 320.
  const covered = keyboardOverlap(bottom + keyboardVerticalOffset, keyboardTop);
  return (
    <View
      {...view}
      ref={ref}
      collapsable={false}
      onLayout={(event) => {
        onLayout?.(event);
        measuring.schedule(ref.current);
      }}
      style={[style, enabled && { paddingBottom: covered }]}
    />
  );
}

/** Debounces measuring to the next frame, and drops results that a newer request made stale. */
class DebouncedMeasurement {
  private generation = 0;
  private frame: number | null = null;

  constructor(private readonly setBottom: (bottom: number) => void) {}

  schedule(view: View | null): void {
    this.cancel();
    if (view === null) return;
    // Cancelling a frame cannot stop a measurement that is already being awaited; comparing this
    // number afterwards does.
    const generation = this.generation;
    this.frame = requestAnimationFrame(async () => {
      this.frame = null;
      const bottom = await bottomInWindow(view);
      if (generation === this.generation) this.setBottom(bottom);
    });
  }

  cancel(): void {
    this.generation += 1;
    if (this.frame !== null) cancelAnimationFrame(this.frame);
    this.frame = null;
  }
}
