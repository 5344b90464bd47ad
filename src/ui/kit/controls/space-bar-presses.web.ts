import { useEffect } from "react";

/** Makes Space activate tabs, radios and the like; react-native-web handles only Enter for them. */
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
