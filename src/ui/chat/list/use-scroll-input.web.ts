import { type RefObject, useEffect } from "react";
import type { EndFollower } from "./end-follower";
import type { ScrollableList, ScrollInputProps } from "./use-scroll-input";

const REST_MS = 150;
/** An end that moved away this recently is still the one that the author scrolled to. */
const END_SHOWN_MS = 100;
const SCROLL_KEYS = /^(?:(ArrowUp|PageUp|Home)|ArrowDown|PageDown|End| )$/;
const NO_PROPS: ScrollInputProps = {};

/**
 * A browser reports neither drags nor momentum, and does not say who scrolled. So the author's scroll
 * begins with a wheel, a finger, a key or the scroll bar, and ends when the list has been at rest.
 */
export function useScrollInput(
  follower: EndFollower,
  list: RefObject<ScrollableList | null>,
): ScrollInputProps {
  useEffect(() => {
    const node = list.current?.getScrollableNode();
    if (!(node instanceof HTMLElement)) return;
    node.tabIndex = 0; // for the keys
    node.style.overflowAnchor = "none"; // the list corrects its own position
    return watchScrolling(node, follower);
  }, [follower, list]);
  return NO_PROPS;
}

function watchScrolling(node: HTMLElement, follower: EndFollower): () => void {
  let isScrolling = false;
  let isHeld = false;
  /** Unknown for a finger and the scroll bar, until the list moves. */
  let goesUp: boolean | undefined;
  let restTimer = 0;
  let restFrame = 0;

  let top = node.scrollTop;
  let height = node.scrollHeight;
  let shownHeight = height;
  let grownAt = 0;
  let distanceFromEnd = 0;
  const watchHeight = () => {
    if (node.scrollHeight === height) return;
    shownHeight = height;
    height = node.scrollHeight;
    grownAt = performance.now();
  };
  const resizes = new ResizeObserver(watchHeight);
  if (node.firstElementChild) resizes.observe(node.firstElementChild);

  /** A growing reply moves the end away while, or just before, the author gets there. */
  const measure = () => {
    watchHeight();
    if (node.scrollTop === top) return;
    // The list itself may have gone down just before a wheel moved it up, in the same frame.
    const isDown = goesUp === undefined ? node.scrollTop > top : !goesUp;
    top = node.scrollTop;
    const end = isDown && performance.now() - grownAt < END_SHOWN_MS ? shownHeight : height;
    distanceFromEnd = end - node.clientHeight - top;
  };

  const settle = () => {
    isScrolling = false;
    follower.settle(distanceFromEnd);
  };
  const cancelRest = () => {
    clearTimeout(restTimer);
    cancelAnimationFrame(restFrame);
  };
  const awaitRest = () => {
    measure();
    if (!isScrolling) return;
    cancelRest();
    if (isHeld) return;
    // A busy page hears of a scroll only with its next frame, which may come after the timer.
    restTimer = window.setTimeout(() => {
      restFrame = requestAnimationFrame(settle);
    }, REST_MS);
  };
  const begin = (isUp?: boolean) => {
    isScrolling = true;
    goesUp = isUp;
    follower.onScrollBegin("drag");
    awaitRest();
  };
  const hold = () => {
    isHeld = true;
    begin();
  };
  const release = () => {
    if (!isHeld) return;
    isHeld = false;
    awaitRest();
  };

  const listeners = new AbortController();
  const options = { passive: true, signal: listeners.signal };
  node.addEventListener("wheel", ({ deltaY }) => begin(deltaY < 0), options);
  const pressKey = ({ key }: KeyboardEvent) => {
    const scroll = SCROLL_KEYS.exec(key);
    if (scroll) begin(scroll[1] !== undefined);
  };
  node.addEventListener("keydown", pressKey, options);
  node.addEventListener("touchmove", hold, options);
  node.addEventListener("mousedown", ({ target }) => target === node && hold(), options);
  node.addEventListener("scroll", awaitRest, options);
  for (const end of ["touchend", "touchcancel", "mouseup"]) {
    window.addEventListener(end, release, options);
  }
  return () => {
    listeners.abort();
    resizes.disconnect();
    cancelRest();
  };
}
