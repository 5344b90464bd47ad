import { useEffect, useEffectEvent } from "react";
import { layerHistory } from "@/ui/kit/modals/layer-history.web";

/**
 * Lets Escape and the browser's back button close a layer that is part of the screen, unless a
 * dialog is open above it.
 */
export function useLayerClosing(active: boolean, onClose: () => void): void {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (!active) return;
    const onKeyDown = (event: KeyboardEvent) => {
      // With no focus inside it, a dialog's Escape reaches the document; it is still the dialog's.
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
