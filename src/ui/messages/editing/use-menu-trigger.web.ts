import type { SyntheticEvent } from "react";
import type { GestureResponderEvent } from "react-native";

/** In a browser, a right click, a keyboard and a screen reader open a message's menu too. */
export function useMenuTrigger(open: () => void) {
  return {
    "aria-haspopup": "dialog",
    onContextMenu: (event: SyntheticEvent) => {
      event.preventDefault();
      open();
    },
    onPress: ({ nativeEvent }: GestureResponderEvent) => {
      // The click count is zero when no pointer made the click.
      if ("detail" in nativeEvent && nativeEvent.detail === 0) open();
    },
  };
}
