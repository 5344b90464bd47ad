import { useEffect, useEffectEvent } from "react";
import { layerHistory } from "@/ui/kit/modals/layer-history.web";

/**
 * Lets Escape and the browser's back button close a layer that is part of the screen. A dialog above
 * it keeps its keys to itself.
 */
export function useLayerClosing(active: boolean, onClose: () => void): void {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (!active) return;
    const onKeyDown = (event: KeyboardEvent) => {
      // A dialog hears no key while nothing in it has the focus; the browser closes it all the same.
      if (document.querySelector("dialog:modal")) return;
      if (event.key === "Escape" && !event.defaultPrevented && !event.isComposing) close();
    };
    document.addEventListener("keydown", onKeyDown);
    const leaveHistory = layerHistory.enter(() => close());
    return () => {
      document.removeEventListener("keydown", onKeyDown);
      leaveHistory();
    };
  }, [active]);
}
