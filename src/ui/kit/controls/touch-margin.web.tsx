/*
 * Stretches an invisible child past its parent's edges with negative offsets: `by` 8 adds 8 pixels
 * on each side unless `sideways` differs.
 */
import { View } from "react-native";
import type { TouchMarginProps } from "./touch-margin";

export function TouchMargin({ by, sideways = by }: TouchMarginProps) {
  const area = { top: -by, right: -sideways, bottom: -by, left: -sideways };
  return <View style={[{ position: "absolute" }, area]} />;
}
