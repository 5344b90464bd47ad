import { useEffect, useRef } from "react";

/**
 * A browser takes the focus from a button as soon as it is disabled or covered. What this returns
 * notes the button before that; it has the focus again afterwards, so that the next press of the
 * same key moves an entry on. At the end of the list, the button beside it gets the focus.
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
