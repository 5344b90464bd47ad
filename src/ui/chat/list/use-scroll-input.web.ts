import { type RefObject, useEffect } from "react";
import type { EndFollower } from "./end-follower";
import type { ScrollableList, ScrollInputProps } from "./use-scroll-input";

const REST_MS = 150;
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

  const awaitRest = () => {
    if (!isScrolling) return;
    // Measured now: a growing reply moves the end away while the timer runs.
    const distance = node.scrollHeight - node.clientHeight - node.scrollTop;
    clearTimeout(restTimer);
    if (isHeld) return;
    restTimer = window.setTimeout(() => {
      isScrolling = false;
      follower.settle(distance);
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
    clearTimeout(restTimer);
  };
}
