// ARIA allows `aria-selected` on tabs, options and rows, but not on buttons.

export function toggleButtonProps(selected: boolean | undefined) {
  return { "aria-pressed": selected };
}

export function currentItemProps(selected: boolean) {
  return { "aria-current": selected };
}
