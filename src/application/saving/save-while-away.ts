import type { AppStore } from "@/application/store";
import type { AppLifecycle } from "@/platform/platform";

/**
 * Saves everything when the app leaves the foreground, and at once whatever it is told afterwards: a
 * field may hand over its last letter later than the app hears of the end, and no timer fires then.
 */
export function saveWhileAway(store: AppStore, lifecycle: AppLifecycle): void {
  const save = () => void store.getState().flushPending();
  let isAway = lifecycle.state !== "active";
  lifecycle.subscribe((state) => {
    isAway = state !== "active";
    if (isAway) save();
  });
  store.subscribe((state, before) => {
    if (isAway && state.document !== before.document) save();
  });
}
