import { useEffect, useEffectEvent } from "react";
import { layerHistory } from "@/ui/kit/modals/layer-history.web";

/** Guards the browser's back button and closing the tab, which both bypass the navigator. */
export function useBrowserLeaveGuard(enabled: boolean, onBack: () => void): void {
  const goBack = useEffectEvent(onBack);
  useEffect(() => {
    if (!enabled) return;
    const letBrowserAsk = (event: BeforeUnloadEvent) => event.preventDefault();
    window.addEventListener("beforeunload", letBrowserAsk);
    const leaveHistory = layerHistory.enter(() => goBack());
    return () => {
      window.removeEventListener("beforeunload", letBrowserAsk);
      leaveHistory();
    };
  }, [enabled]);
}
