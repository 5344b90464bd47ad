export const ARROW_STEPS: Readonly<Record<string, -1 | 1>> = { ArrowUp: -1, ArrowDown: 1 };

/** In a browser, up and down go from row to row; right opens a group and left closes it. */
export function walkByKey(
  list: HTMLElement,
  row: HTMLElement,
  key: string,
  rowIdPrefix: string,
): boolean {
  const step = ARROW_STEPS[key];
  if (step) {
    const rows = [...list.querySelectorAll<HTMLElement>(`[data-testid^="${rowIdPrefix}"]`)];
    rows[rows.indexOf(row) + step]?.focus();
    return true;
  }
  const expanded = row.getAttribute("aria-expanded");
  const toggles =
    (key === "ArrowRight" && expanded === "false") || (key === "ArrowLeft" && expanded === "true");
  if (toggles) row.click();
  return toggles;
}
