import { type RefObject, useEffect } from "react";
import type { EndFollower } from "./end-follower";
import type { ScrollableList, ScrollInputProps } from "./use-scroll-input";

const REST_MS = 150;
/** An end that moved away this recently is still the one that the author scrolled to. */
const END_SHOWN_MS = 100;
const SCROLL_KEYS = ["ArrowUp", "ArrowDown", "PageUp", "PageDown", "Home", "End", " "];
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
  let restTimer: number | undefined;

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
    const isDown = node.scrollTop > top;
    top = node.scrollTop;
    const end = isDown && performance.now() - grownAt < END_SHOWN_MS ? shownHeight : height;
    distanceFromEnd = end - node.clientHeight - top;
  };

  const awaitRest = () => {
    measure();
    if (!isScrolling) return;
    clearTimeout(restTimer);
    if (isHeld) return;
    restTimer = window.setTimeout(() => {
      isScrolling = false;
      follower.settle(distanceFromEnd);
    }, REST_MS);
  };
  const begin = () => {
    isScrolling = true;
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
  node.addEventListener("wheel", begin, options);
  node.addEventListener("keydown", ({ key }) => SCROLL_KEYS.includes(key) && begin(), options);
  node.addEventListener("touchmove", hold, options);
  node.addEventListener("mousedown", ({ target }) => target === node && hold(), options);
  node.addEventListener("scroll", awaitRest, options);
  for (const end of ["touchend", "touchcancel", "mouseup"]) {
    window.addEventListener(end, release, options);
  }
  return () => {
    listeners.abort();
    resizes.disconnect();
    clearTimeout(restTimer);
  };
}
