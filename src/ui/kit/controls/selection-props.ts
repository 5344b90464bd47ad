// Android announces "selected" on any control. ARIA forbids it on buttons: see the web file.

/** For a button that switches something on and off; undefined for an ordinary button. */
export function toggleButtonProps(selected: boolean | undefined) {
  return { "aria-selected": selected };
}

/** For the button in a list or tree that leads to what is open now. */
export function currentItemProps(selected: boolean) {
  return { "aria-selected": selected };
}
