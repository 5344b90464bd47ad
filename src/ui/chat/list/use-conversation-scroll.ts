import type { FlashListRef } from "@shopify/flash-list";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { EndFollower } from "./end-follower";
import { useScrollInput } from "./use-scroll-input";

interface ConversationScrollOptions {
  /** Each change sends the list to its end. */
  readonly followRequest: number;
  readonly isRunning: boolean;
  readonly loadedDetails: number;
}

/**
 * Follows the end of a list. The list's own automatic scrolling is not used: it loses the end when
 * one batch adds a few lines, and may still jump once after it has been switched off.
 */
export function useConversationScroll<Item>({
  followRequest,
  isRunning,
  loadedDetails,
}: ConversationScrollOptions) {
  const listRef = useRef<FlashListRef<Item>>(null);
  const [follower] = useState(
    () =>
      new EndFollower(() =>
        listRef.current?.getNativeScrollRef()?.scrollToEnd({ animated: false }),
      ),
  );
  const inputProps = useScrollInput(follower, listRef);

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new request
  useLayoutEffect(() => follower.follow(), [follower, followRequest]);
  useLayoutEffect(() => follower.setRunning(isRunning), [follower, isRunning]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each load
  useLayoutEffect(() => follower.onDetailsLoaded(), [follower, loadedDetails]);
  useEffect(() => () => follower.cancel(), [follower]);

  return {
    listRef,
    scrollProps: {
      ...inputProps,
      onLoad: () => follower.onLoad(),
      onContentSizeChange: () => follower.onContentResize(),
      onLayout: () => follower.onViewportResize(),
    },
  };
}
