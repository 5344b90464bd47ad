/**
 * Scrolls a browser's field to a place of its text, and not at all while that can be seen.
 *
 * A field does not tell where its lines stand, so the text is laid out once more beside it.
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
  const place = document.createRange();
  place.setStart(text, position);
  place.setEnd(text, position + 1);
  const line = place.getBoundingClientRect();
  const { top } = copy.getBoundingClientRect();
  copy.remove();
  return { top: line.top - top, bottom: line.bottom - top };
}
