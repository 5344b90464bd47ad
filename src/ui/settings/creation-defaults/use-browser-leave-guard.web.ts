import { useEffect, useEffectEvent } from "react";
import { layerHistory } from "@/ui/kit/modals/layer-history.web";

/** The browser goes back before anybody is asked, and closes a page without the navigation. */
export function useBrowserLeaveGuard(holds: boolean, onBack: () => void): void {
  const goBack = useEffectEvent(onBack);
  useEffect(() => {
    if (!holds) return;
    const letBrowserAsk = (event: BeforeUnloadEvent) => event.preventDefault();
    window.addEventListener("beforeunload", letBrowserAsk);
    const leaveHistory = layerHistory.enter(() => goBack());
    return () => {
      window.removeEventListener("beforeunload", letBrowserAsk);
      leaveHistory();
    };
  }, [holds]);
}
