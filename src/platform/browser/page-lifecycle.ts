import type { AppLifecycle, AppState } from "@/platform/platform";

/** A hidden tab may be closed or frozen without another word, so hidden counts as background. */
export const pageLifecycle: AppLifecycle = {
  get state() {
    return stateOfPage();
  },
  subscribe(listener) {
    let told = stateOfPage();
    const tell = (state: AppState) => {
      if (state !== told) listener(state);
      told = state;
    };
    const ending = new AbortController();
    const until = { signal: ending.signal };
    document.addEventListener("visibilitychange", () => tell(stateOfPage()), until);
    // A closing page has little time left, so it is told first; one that stays is told so at once.
    const mayClose = () => {
      tell("background");
      setTimeout(() => tell(stateOfPage()));
    };
    window.addEventListener("beforeunload", mayClose, until);
    window.addEventListener("pagehide", () => tell("background"), until);
    window.addEventListener("pageshow", () => tell(stateOfPage()), until);
    return () => ending.abort();
  },
};

function stateOfPage(): AppState {
  return document.visibilityState === "hidden" ? "background" : "active";
}
