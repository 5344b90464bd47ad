import { useSyncExternalStore } from "react";

/** A browser's soft keyboard, where it covers the page instead of making it smaller. */
export function useAndroidKeyboardTop(): number | null {
  return useSyncExternalStore(subscribe, keyboardTop);
}

function subscribe(onChange: () => void): () => void {
  const seen = window.visualViewport;
  seen?.addEventListener("resize", onChange);
  seen?.addEventListener("scroll", onChange);
  return () => {
    seen?.removeEventListener("resize", onChange);
    seen?.removeEventListener("scroll", onChange);
  };
}

function keyboardTop(): number | null {
  const seen = window.visualViewport;
  if (seen?.scale !== 1) return null; // zoomed in: the rest of the page is not covered
  const bottom = Math.round(seen.offsetTop + seen.height);
  return bottom < document.documentElement.clientHeight - 1 ? bottom : null;
}
