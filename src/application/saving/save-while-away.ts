import type { AppStore } from "@/application/store";
import type { AppLifecycle } from "@/platform/platform";

const TYPED = ["document", "libraryDraft", "unsentPrompts"] as const;

/**
 * Saves everything when the app leaves the foreground, and every later edit at once: a field may
 * report its last keystroke after the lifecycle event, and no timer fires in the background.
 */
export function saveWhileAway(store: AppStore, lifecycle: AppLifecycle): void {
  const save = () => void store.getState().flushPending();
  let isAway = lifecycle.state !== "active";
  lifecycle.subscribe((state) => {
    isAway = state !== "active";
    if (isAway) save();
  });
  store.subscribe((state, before) => {
    if (!isAway) return;
    if (TYPED.some((field) => state[field] !== before[field])) save();
  });
}
