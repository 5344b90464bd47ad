import { useEffect } from "react";

/** Lets the space bar press what is no plain button; the toolkit knows only Enter there. */
export function useSpaceBarPresses(): void {
  useEffect(() => {
    document.addEventListener("keydown", pressFocused, { capture: true });
    return () => document.removeEventListener("keydown", pressFocused, { capture: true });
  }, []);
}

const PRESSED_BY_SPACE = ["checkbox", "menuitem", "radio", "switch", "tab"];

function pressFocused(event: KeyboardEvent): void {
  const { target } = event;
  if (event.key !== " " || event.repeat || !(target instanceof HTMLElement)) return;
  if (!PRESSED_BY_SPACE.includes(target.getAttribute("role") ?? "")) return;
  event.preventDefault(); // or the page scrolls
  target.click();
}
