import { type RefObject, useContext, useEffect, useState } from "react";
import { useWindowDimensions, type View } from "react-native";
import { DragScrollContext } from "./drag-scroll";

/** A stretch of a list, from its own top. */
export interface Span {
  readonly top: number;
  readonly bottom: number;
}

const EVERYTHING: Span = { top: 0, bottom: Number.POSITIVE_INFINITY };

/** Rows are drawn this far beyond the view, and anew only after so many points of scrolling. */
const MARGIN = 400;
const STRIDE = 200;

/**
 * Which stretch of a list is in view or near it. The scroll area opens on `firstLook`, if there is
 * one: the list begins there and waits for it, or it would draw its top for nobody.
 */
export function useVisibleSpan(
  listRef: RefObject<View | null>,
  firstLook: number | undefined,
): Span {
  const scroll = useContext(DragScrollContext);
  const window = useWindowDimensions();
  const [span, setSpan] = useState(() =>
    spanAround(Math.max(0, (firstLook ?? 0) - window.height / 2), window.height),
  );
  const waitsForPlace = firstLook !== undefined;

  useEffect(() => {
    if (!scroll) return;
    let listTop: number | null = null;
    const look = () => {
      if (listTop === null || scroll.height === 0 || (waitsForPlace && !scroll.isPlaced)) return;
      const next = spanAround(scroll.offset - listTop, scroll.height);
      setSpan((last) => (last.top === next.top && last.bottom === next.bottom ? last : next));
    };
    const findList = async () => {
      if (!listRef.current) return;
      listTop = await scroll.topInContent(listRef.current);
      look();
    };
    void findList();
    // What stands above the list may have opened or closed.
    return scroll.watch({ onScroll: look, onResize: () => void findList() });
  }, [scroll, listRef, waitsForPlace]);

  return scroll ? span : EVERYTHING;
}

function spanAround(top: number, height: number): Span {
  return {
    top: Math.floor((top - MARGIN) / STRIDE) * STRIDE,
    bottom: Math.ceil((top + height + MARGIN) / STRIDE) * STRIDE,
  };
}
