import type { ReactNode } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";

export interface InertViewProps {
  readonly children: ReactNode;
  /** True while something lies over it: no touches, no focus, nothing for a screen reader. */
  readonly inert: boolean;
  readonly style?: StyleProp<ViewStyle>;
}

export function InertView({ children, inert, style }: InertViewProps) {
  return (
    <View aria-hidden={inert} style={[style, { pointerEvents: inert ? "none" : "auto" }]}>
      {children}
    </View>
  );
}
