import { useEffect, useRef } from "react";
import { View } from "react-native";
import type { InertViewProps } from "./inert-view";

export function InertView({ children, inert, style }: InertViewProps) {
  const ref = useRef<View>(null);
  // A passive effect, so that an opening layer's layout effect can still read the focus.
  useEffect(() => {
    if (ref.current instanceof HTMLElement) ref.current.inert = inert;
  }, [inert]);
  return (
    <View ref={ref} style={style}>
      {children}
    </View>
  );
}
