import { useEffect, useLayoutEffect, useRef } from "react";

/** Gives the focus back to where it was when a layer or another screen took it away. */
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
