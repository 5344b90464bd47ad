import { useEffect, useEffectEvent } from "react";
import { BackHandler } from "react-native";

/** Lets the system's back button close a layer that is part of the screen, while it is active. */
export function useLayerClosing(active: boolean, onClose: () => void): void {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (!active) return;
    const subscription = BackHandler.addEventListener("hardwareBackPress", () => {
      close();
      return true;
    });
    return () => subscription.remove();
  }, [active]);
}
