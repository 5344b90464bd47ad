import { useEffect, useRef } from "react";
import { View } from "react-native";
import type { InertViewProps } from "./inert-view";

export function InertView({ children, inert, style }: InertViewProps) {
  const ref = useRef<View>(null);
  // After the layout effects, in which a layer above looks where the focus was.
  useEffect(() => {
    if (ref.current instanceof HTMLElement) ref.current.inert = inert;
  }, [inert]);
  return (
    <View ref={ref} style={style}>
      {children}
    </View>
  );
}
