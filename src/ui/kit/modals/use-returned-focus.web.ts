import { useEffect, useLayoutEffect, useRef } from "react";

/** Restores the focus when the layer or screen that took it is gone. */
export function useReturnedFocus(away: boolean): void {
  const opener = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (away) opener.current = document.activeElement;
  }, [away]);
  useEffect(() => {
    if (away || !(opener.current instanceof HTMLElement)) return;
    opener.current.focus();
    opener.current = null;
  }, [away]);
}
