import { useEffect, useLayoutEffect, useRef } from "react";
import type { View } from "react-native";

export function moveFocus(to: View): void {
  to.focus();
}

/** Gives the focus back to where it was when the layer opened. */
export function useReturnedFocus(open: boolean): void {
  const opener = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (open) opener.current = document.activeElement;
  }, [open]);
  useEffect(() => {
    if (open || !(opener.current instanceof HTMLElement)) return;
    opener.current.focus();
    opener.current = null;
  }, [open]);
}
