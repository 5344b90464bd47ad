import type { RefObject } from "react";
import type { GestureResponderEvent, View, ViewProps } from "react-native";
import type { RowDrag } from "./row-drag";

/** Moves the row with this id up (-1) or down (1). */
export type MoveRow = (rowId: string, step: -1 | 1) => void;

/**
 * Lets the list around the rows lead a drag. Once a long press has begun one, the list takes the
 * finger from the row and gives it to nobody else.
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
    // A finger that never moved still belongs to its row.
    onTouchEnd: () => drag.drop(),
    onTouchCancel: () => drag.cancel(),
  };
}
