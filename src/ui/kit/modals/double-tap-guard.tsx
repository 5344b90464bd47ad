import { StyleSheet, View } from "react-native";
import { useJustChanged } from "@/ui/kit/use-just-changed";

/**
 * The last child of a card that opens over other controls. It covers the card for a moment: the
 * second half of a double tap on the control that opened it must not choose what appears there.
 */
export function DoubleTapGuard() {
  const isNew = useJustChanged("open", "closed");
  // Android would leave out a view that draws nothing, and the press would go through.
  return isNew && <View collapsable={false} style={StyleSheet.absoluteFill} />;
}
