import type { RefObject } from "react";
import type { GestureResponderEvent, View, ViewProps } from "react-native";
import type { RowDrag } from "./reordering/row-drag";

/** Moves the row with this id up (-1) or down (1). */
export type MoveRow = (rowId: string, step: -1 | 1) => void;

/**
 * The list's touch handlers. Once a long press has started a drag, the list takes over the
 * responder from the row and doesn't release it.
 */
export function useListInput(
  _list: RefObject<View | null>,
  drag: RowDrag,
  _moveRow: MoveRow,
): ViewProps {
  const follow = ({ nativeEvent }: GestureResponderEvent) => drag.follow(nativeEvent.pageY);
  return {
    onMoveShouldSetResponderCapture: () => drag.isActive,
    onResponderTerminationRequest: () => !drag.isActive,
    onResponderGrant: follow,
    onResponderMove: follow,
    onResponderRelease: () => drag.drop(),
    onResponderTerminate: () => drag.cancel(),
    // Without a move, the row is still the responder, so `onResponderRelease` doesn't fire.
    onTouchEnd: () => drag.drop(),
    onTouchCancel: () => drag.cancel(),
  };
}
