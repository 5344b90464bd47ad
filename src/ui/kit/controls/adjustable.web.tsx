/*
 * The browser's counterpart to the native control, taking the same props. It uses a real `div` for
 * the ARIA value attributes and the key handler, and puts the caller's style on a `View` inside,
 * since a `div` does not understand React Native styles.
 */
import { View } from "react-native";
import type { AdjustableProps } from "./adjustable";

/** A spin button: the arrow keys press its two buttons. */
export function Adjustable(adjustable: AdjustableProps) {
  const { range, busy, disabled, decrement, increment } = adjustable;
  const steps = new Map([
    ["ArrowDown", decrement],
    ["ArrowLeft", decrement],
    ["ArrowUp", increment],
    ["ArrowRight", increment],
  ]);
  return (
    <div
      role="spinbutton"
      aria-label={adjustable.label}
      aria-valuemin={range.min}
      aria-valuemax={range.max}
      aria-valuenow={range.now}
      aria-valuetext={range.text}
      aria-busy={busy}
      aria-disabled={disabled}
      tabIndex={0}
      onKeyDown={(event) => {
        // Other keys, Tab among them, find no step and keep their normal effect.
        const step = steps.get(event.key);
        if (!step) return;
        event.preventDefault(); // or the page scrolls
        // Checked after the default is prevented, so that an arrow key at the end of the range
        // does not scroll the page either.
        if (!busy && !step.disabled) step.onPress();
      }}
    >
      <View style={adjustable.style}>{adjustable.children}</View>
    </div>
  );
}
