/*
 * Shows the chat and writing pages side by side in a strip twice as wide as the pager and slides
 * it by touch. watchSideways turns raw touch events into a running distance, drag turns that into
 * a clamped offset in draggedTo, and release picks the mode to rest in. While draggedTo is null
 * the position follows the mode prop alone, so the owner has to answer onChangeMode for the page
 * to change. The page out of use stays mounted but inert.
 */
import { type CSSProperties, useEffect, useEffectEvent, useRef, useState } from "react";
import { StyleSheet } from "react-native";
import { InertView } from "@/ui/kit/modals/inert-view";
import { getWorkspaceModeAfterDrag, getWorkspacePageOffset } from "./modes";
import type { WorkspacePagerProps } from "./pager";

/**
 * Moves the pages with a transform instead of scrolling: a browser reports neither the start nor
 * the end of a scroll drag, and scrolls to whatever gets the focus.
 */
export function WorkspacePager({ chat, writing, mode, onChangeMode }: WorkspacePagerProps) {
  const pagerRef = useRef<HTMLDivElement>(null);
  const [draggedTo, setDraggedTo] = useState<number | null>(null);

  const pageWidth = () => pagerRef.current?.clientWidth ?? 0;
  // Effect events read the latest mode, so the listeners, attached once on mount, never act on an
  // old one.
  const drag = useEffectEvent((distance: number) => {
    const offset = getWorkspacePageOffset(mode, pageWidth()) - distance;
    // Keeps the strip within its two pages: with a width of 400 and a resting offset of 400, a
    // drag of 150 gives 250, while one of -60 stays at 400.
    setDraggedTo(Math.max(0, Math.min(offset, pageWidth())));
  });
  const release = useEffectEvent((distance: number) => {
    const offset = getWorkspacePageOffset(mode, pageWidth()) - distance;
    const settled = getWorkspaceModeAfterDrag(mode, offset, pageWidth());
    // Back to null even if the mode stays, so that the strip glides from the finger's position to
    // its resting place.
    setDraggedTo(null);
    if (settled !== mode) onChangeMode(settled);
  });
  useEffect(() => {
    if (!pagerRef.current) return;
    return watchSideways(pagerRef.current, {
      onMove: (distance) => drag(distance),
      onEnd: (distance) => release(distance),
    });
  }, []);

  // The strip is 200% wide, so -50% moves it by exactly one page and stays right when the window
  // is resized.
  const shift = draggedTo === null ? (mode === "writing" ? "-50%" : "0") : `${-draggedTo}px`;
  return (
    <div ref={pagerRef} style={PAGER}>
      <style href="workspace-pages" precedence="default">
        {STYLE}
      </style>
      <div
        className={draggedTo === null ? "workspace-pages settling" : "workspace-pages"}
        style={{ transform: `translateX(${shift})` }}
      >
        <InertView inert={mode !== "chat"} style={styles.page}>
          {chat}
        </InertView>
        <InertView inert={mode !== "writing"} style={styles.page}>
          {writing}
        </InertView>
      </div>
    </div>
  );
}

/**
 * Clip, unlike hidden, also rules out scrolling by script or focus, which would add to the
 * transform.
 */
const PAGER: CSSProperties = { flex: 1, minHeight: 0, display: "flex", overflow: "clip" };
/**
 * Only the settling class has a transition; during a drag it would make the pages lag behind the
 * finger.
 */
const STYLE = `
  .workspace-pages { display: flex; flex: none; width: 200%; }
  @media (prefers-reduced-motion: no-preference) {
    .workspace-pages.settling { transition: transform 260ms cubic-bezier(0.2, 0.8, 0.3, 1); }
  }
`;
const styles = StyleSheet.create({ page: { width: "50%" } });

interface SidewaysDrag {
  /** How far the finger is to the right of where it began. */
  readonly onMove: (distance: number) => void;
  readonly onEnd: (distance: number) => void;
}

/** Tracks a mostly horizontal one-finger drag, unless the touched element scrolls horizontally. */
function watchSideways(area: HTMLElement, { onMove, onEnd }: SidewaysDrag): () => void {
  let start: Touch | null = null;
  let distance: number | null = null; // null until the finger has gone sideways

  const onTouchStart = ({ touches, target }: TouchEvent) => {
    const [finger] = touches;
    // A second finger clears the start, so further moves are ignored.
    start = finger && touches.length === 1 && !scrollsSideways(target, area) ? finger : null;
  };
  const onTouchMove = (event: TouchEvent) => {
    const [finger] = event.touches;
    if (!start || !finger) return;
    const across = finger.clientX - start.clientX;
    // The first move decides: 10 across and 10 down counts as vertical, and the rest of that touch
    // is left to the browser.
    if (distance === null && Math.abs(across) <= Math.abs(finger.clientY - start.clientY)) {
      start = null;
      return;
    }
    event.preventDefault(); // or the browser scrolls, or goes back a page
    distance = across;
    onMove(across);
  };
  // A tap or a vertical move never reaches onEnd; a cancelled drag reports 0, as if the finger had
  // returned.
  const finish = (isReleased: boolean) => () => {
    if (distance !== null) onEnd(isReleased ? distance : 0);
    start = null;
    distance = null;
  };
  const onTouchEnd = finish(true);
  const onTouchCancel = finish(false);

  area.addEventListener("touchstart", onTouchStart, { passive: true });
  // Must not be passive, or preventDefault would have no effect.
  area.addEventListener("touchmove", onTouchMove, { passive: false });
  area.addEventListener("touchend", onTouchEnd);
  area.addEventListener("touchcancel", onTouchCancel);
  return () => {
    area.removeEventListener("touchstart", onTouchStart);
    area.removeEventListener("touchmove", onTouchMove);
    area.removeEventListener("touchend", onTouchEnd);
    area.removeEventListener("touchcancel", onTouchCancel);
  };
}

/**
 * Climbs from the touched element up to the area, which is itself left out; an element counts only
 * if its content is really wider than its box.
 */
function scrollsSideways(target: EventTarget | null, area: HTMLElement): boolean {
  let element = target instanceof Element ? target : null;
  while (element && element !== area) {
    const { overflowX } = getComputedStyle(element);
    const canScroll = overflowX === "auto" || overflowX === "scroll";
    if (canScroll && element.scrollWidth > element.clientWidth) return true;
    element = element.parentElement;
  }
  return false;
}
