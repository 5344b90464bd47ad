/*
 * Translates the scroll events of a native list into calls on the follower. A beginning suspends
 * the following; an end passes on how far the list stands from its end, from which the follower
 * decides whether to go on.
 */
import type { RefObject } from "react";
import type { NativeScrollEvent, ScrollViewProps } from "react-native";
import type { EndFollower } from "./end-follower";

export interface ScrollableList {
  getScrollableNode(): unknown;
}

export type ScrollInputProps = Pick<
  ScrollViewProps,
  | `onTouch${"Start" | "End" | "Cancel"}`
  | `onScroll${"Begin" | "End"}Drag`
  | `onMomentumScroll${"Begin" | "End"}`
>;

/** The list's props that tell the follower when the author scrolls. */
export function useScrollInput(
  follower: EndFollower,
  _list: RefObject<ScrollableList | null>,
): ScrollInputProps {
  return {
    onTouchStart: () => follower.onTouchStart(),
    onTouchEnd: () => follower.onTouchEnd(),
    onTouchCancel: () => follower.onTouchEnd(),
    onScrollBeginDrag: () => follower.onScrollBegin("drag"),
    // Without a velocity the drag counts as having stopped, and settles at once.
    onScrollEndDrag: ({ nativeEvent }) =>
      follower.onDragEnd(distanceFromEnd(nativeEvent), nativeEvent.velocity?.y ?? 0),
    onMomentumScrollBegin: () => follower.onScrollBegin("momentum"),
    onMomentumScrollEnd: ({ nativeEvent }) => follower.settle(distanceFromEnd(nativeEvent)),
  };
}

/**
 * Content 2000 high in a list of 600, scrolled to 1328, leaves 72, which still follows. Pulled
 * past the end, the result is negative and follows too.
 */
function distanceFromEnd({ contentSize, layoutMeasurement, contentOffset }: NativeScrollEvent) {
  return contentSize.height - layoutMeasurement.height - contentOffset.y;
}
