import { useEffect, useRef } from "react";

/**
 * A browser blurs a button once it is disabled or covered. Call the returned function before that:
 * the button is refocused when `away` ends, so that repeating a key keeps moving an entry. If it
 * stays disabled, at the end of the list, a sibling button gets the focus.
 */
export function useKeptFocus(away: boolean): () => void {
  const pressed = useRef<Element | null>(null);
  useEffect(() => {
    if (away) return;
    const control = pressed.current;
    const enabled = control?.matches(":disabled")
      ? control.parentElement?.querySelector("button:enabled")
      : control;
    if (enabled instanceof HTMLElement) enabled.focus();
    pressed.current = null;
  }, [away]);
  return () => {
    pressed.current = document.activeElement;
  };
}
