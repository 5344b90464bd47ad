import type { AppLifecycle, AppState } from "@/platform/platform";

/** A hidden tab may be closed or frozen without further events, so hidden counts as background. */
export const pageLifecycle: AppLifecycle = {
  get state() {
    return stateOfPage();
  },
  subscribe(listener) {
    let reported = stateOfPage();
    const report = (state: AppState) => {
      if (state !== reported) listener(state);
      reported = state;
    };
    const subscription = new AbortController();
    const options = { signal: subscription.signal };
    document.addEventListener("visibilitychange", () => report(stateOfPage()), options);
    // A closing page has little time left, so report it early, and take it back if the page stays.
    const mayClose = () => {
      report("background");
      setTimeout(() => report(stateOfPage()));
    };
    window.addEventListener("beforeunload", mayClose, options);
    window.addEventListener("pagehide", () => report("background"), options);
    window.addEventListener("pageshow", () => report(stateOfPage()), options);
    return () => subscription.abort();
  },
};

function stateOfPage(): AppState {
  return document.visibilityState === "hidden" ? "background" : "active";
}
