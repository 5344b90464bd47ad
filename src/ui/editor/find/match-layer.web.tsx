/*
 * Paints search matches in the browser behind the writing field. The text is rendered as one text
 * node, and a layout effect then lays ranges over it, so a new active match changes highlights and
 * not elements. The owner of the ref has to pass on the field's scroll offset, since the layer
 * takes no pointer input.
 */
import { useDeferredValue, useImperativeHandle, useLayoutEffect, useRef } from "react";
import { useContent } from "@/ui/editor/edited-text";
import { withReturnsBreaking } from "@/ui/editor/field/carriage-returns";
import { writingTextStyle } from "@/ui/editor/field/writing-text-style";
import type { TextRange } from "@/ui/editor/text-range";
import { useTheme } from "@/ui/theme/provider";
import type { MatchLayerProps } from "./match-layer";

/** An invisible copy of the text, painted through the CSS Highlight API: no element per match. */
export function MatchLayer({ ref, text, matches, activeIndex, reading }: MatchLayerProps) {
  const { colors } = useTheme();
  // Deferred, so a keystroke need not wait for this second copy of the text to render.
  const content = useDeferredValue(useContent(text));
  const layerRef = useRef<HTMLDivElement>(null);

  // Writes to the DOM directly, so scrolling causes no render here.
  useImperativeHandle(ref, () => ({
    scrollTo(offset) {
      if (layerRef.current) layerRef.current.scrollTop = offset;
    },
  }));

  useLayoutEffect(() => {
    // Match offsets count from the start of this one text node, so the div must keep a single
    // string as its child.
    const node = layerRef.current?.firstChild;
    if (!node) return;
    const painted = (ranges: readonly TextRange[]) => {
      const highlight = new Highlight();
      for (const { start, end } of ranges) {
        highlight.add(
          new StaticRange({
            startContainer: node,
            startOffset: start,
            endContainer: node,
            endOffset: end,
          }),
        );
      }
      return highlight;
    };
    // An index of -1 gives undefined: every match then goes to "match", and "active-match" stays
    // empty.
    const active = matches[activeIndex];
    CSS.highlights.set("match", painted(matches.filter((match) => match !== active)));
    CSS.highlights.set("active-match", painted(active ? [active] : []));
    // The registry belongs to the document, not to this element, so the entries would outlive the
    // layer.
    return () => {
      CSS.highlights.delete("match");
      CSS.highlights.delete("active-match");
    };
  }, [matches, activeIndex]);

  // In `pre-wrap` a final line break opens no line of its own, so one more is appended to match
  // the field's height. `color` must follow the spread to override the ink colour.
  return (
    <>
      <style>{`
        ::highlight(match) { background-color: ${colors.searchMatch}; }
        ::highlight(active-match) { background-color: ${colors.searchMatchActive}; }
      `}</style>
      <div
        ref={layerRef}
        aria-hidden
        className="writing-text writing-matches"
        style={{ ...writingTextStyle(reading, colors), color: "transparent" }}
      >
        {`${withReturnsBreaking(content)}\n`}
      </div>
    </>
  );
}
