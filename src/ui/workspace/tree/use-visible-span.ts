import { type RefObject, useContext, useEffect, useState } from "react";
import { useWindowDimensions, type View } from "react-native";
import { DragScrollContext } from "./reordering/drag-scroll";

/** A vertical range, measured from the top of the list. */
export interface Span {
  readonly top: number;
  readonly bottom: number;
}

const EVERYTHING: Span = { top: 0, bottom: Number.POSITIVE_INFINITY };

/** How far rows are rendered beyond the viewport, and the scroll distance between updates. */
const OVERSCAN = 400;
const STRIDE = 200;

/**
 * The range of a list that is in or near the viewport. With `initialTop`, the range starts around
 * that position and waits for the first scroll, so that the list's top is not rendered in vain.
 */
export function useVisibleSpan(
  listRef: RefObject<View | null>,
  initialTop: number | undefined,
): Span {
  const scroll = useContext(DragScrollContext);
  const window = useWindowDimensions();
  const [span, setSpan] = useState(() =>
    spanAround(Math.max(0, (initialTop ?? 0) - window.height / 2), window.height),
  );
  const waitsForScroll = initialTop !== undefined;

  useEffect(() => {
    if (!scroll) return;
    let listTop: number | null = null;
    const updateSpan = () => {
      if (listTop === null || scroll.height === 0 || (waitsForScroll && !scroll.hasScrolled))
        return;
      const next = spanAround(scroll.offset - listTop, scroll.height);
      setSpan((last) => (last.top === next.top && last.bottom === next.bottom ? last : next));
    };
    const measureList = async () => {
      if (!listRef.current) return;
      listTop = await scroll.topInContent(listRef.current);
      updateSpan();
    };
    void measureList();
    // A section above the list may have expanded or collapsed.
    return scroll.watch({ onScroll: updateSpan, onResize: () => void measureList() });
  }, [scroll, listRef, waitsForScroll]);

  return scroll ? span : EVERYTHING;
}

function spanAround(top: number, height: number): Span {
  return {
    top: Math.floor((top - OVERSCAN) / STRIDE) * STRIDE,
    bottom: Math.ceil((top + height + OVERSCAN) / STRIDE) * STRIDE,
  };
}
