import type { ReactNode } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";

export interface InertViewProps {
  readonly children: ReactNode;
  /** True while covered: blocks touches and focus, and hides the content from screen readers. */
  readonly inert: boolean;
  readonly style?: StyleProp<ViewStyle>;
}

export function InertView({ children, inert, style }: InertViewProps) {
  return (
    <View
      aria-hidden={inert}
      // Otherwise Android flattens the view while it is not inert, and re-parents its children
      // on every change, which drops their focus and scroll position.
      collapsable={false}
      style={[style, { pointerEvents: inert ? "none" : "auto" }]}
    >
      {children}
    </View>
  );
}
