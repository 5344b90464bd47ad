/**
 * Scrolls a textarea to a text offset, unless that is visible already.
 *
 * A textarea exposes no line positions, so they are measured on a hidden copy of the text.
 */
export function bringLineIntoView(area: HTMLTextAreaElement, position: number): void {
  const { top, bottom } = lineEdges(area, position);
  const { scrollTop, clientHeight } = area;
  if (top >= scrollTop && bottom <= scrollTop + clientHeight) return;
  area.scrollTop = top - clientHeight / 3;
}

function lineEdges(area: HTMLTextAreaElement, position: number) {
  const copy = document.createElement("div");
  copy.className = "writing-text";
  copy.style.cssText = area.style.cssText;
  copy.style.position = "absolute";
  copy.style.visibility = "hidden";
  copy.style.width = `${area.offsetWidth}px`;
  const paragraphEnd = area.value.indexOf("\n", position);
  const text = document.createTextNode(
    `${area.value.slice(0, paragraphEnd === -1 ? undefined : paragraphEnd)}\n`,
  );
  copy.append(text);
  area.parentElement?.append(copy);
  const range = document.createRange();
  range.setStart(text, position);
  range.setEnd(text, position + 1);
  const line = range.getBoundingClientRect();
  const { top } = copy.getBoundingClientRect();
  copy.remove();
  return { top: line.top - top, bottom: line.bottom - top };
}
