/*
 * Makes a group of views act as a single adjustable element for a screen reader. Marking the outer
 * view accessible merges the children into one stop, so the reader no longer reaches the buttons
 * inside one by one. Its increment and decrement gestures arrive as named actions instead, and
 * these run the handlers of the two steps.
 */
import type { ReactNode } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";

export interface AdjustableStep {
  readonly label: string;
  /**
   * Set per direction: at the maximum, `increment` can be disabled while `decrement` still works.
   */
  readonly disabled: boolean;
  readonly onPress: () => void;
}

export interface AdjustableProps {
  readonly children: ReactNode;
  readonly label: string;
  readonly range: {
    readonly min: number;
    readonly max: number;
    readonly now: number;
    /** Read out in place of the bare number. */
    readonly text?: string;
  };
  readonly busy: boolean;
  readonly disabled: boolean;
  readonly decrement: AdjustableStep;
  readonly increment: AdjustableStep;
  readonly style: StyleProp<ViewStyle>;
}

/** A number and its two buttons, exposed to a screen reader as one adjustable control. */
export function Adjustable(adjustable: AdjustableProps) {
  const { range, busy, disabled } = adjustable;
  // Keyed by the action names, so that an action finds its step directly.
  const steps = { decrement: adjustable.decrement, increment: adjustable.increment };
  return (
    <View
      accessible
      accessibilityRole="adjustable"
      accessibilityLabel={adjustable.label}
      accessibilityValue={range}
      accessibilityState={{ busy, disabled }}
      accessibilityActions={[
        { name: "decrement", label: steps.decrement.label },
        { name: "increment", label: steps.increment.label },
      ]}
      onAccessibilityAction={({ nativeEvent: { actionName } }) => {
        // The name arrives as a plain string; this check narrows it to the two keys of `steps`.
        if (actionName !== "decrement" && actionName !== "increment") return;
        // The accessibility state is only announced and blocks nothing, so the handler has to
        // check for itself.
        if (!busy && !steps[actionName].disabled) steps[actionName].onPress();
      }}
      style={adjustable.style}
    >
      {adjustable.children}
    </View>
  );
}
