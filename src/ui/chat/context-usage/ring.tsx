/*
 * Draws a full circle as the track and, over it, an arc whose length follows drawRatio. The view
 * is turned back by 90 degrees because an SVG circle starts at three o'clock.
 */
import { View } from "react-native";
import Svg, { Circle } from "react-native-svg";
import type { ContextUsageMeasurement } from "@/domain/models/context-usage";
import { useTheme } from "@/ui/theme/provider";

interface ContextUsageRingProps {
  readonly measurement: ContextUsageMeasurement;
  readonly size?: number;
}

const STROKE = 2;

/** Decorative; it fills clockwise from the top. */
export function ContextUsageRing({ measurement, size = 16 }: ContextUsageRingProps) {
  const { colors } = useTheme();
  const { state, drawRatio } = measurement;
  const isMeasured = state === "measured" || state === "over-limit";
  // Half of the stroke lies outside the radius, so a size of 16 gives a radius of 7 and the edge
  // just touches the box.
  const radius = (size - STROKE) / 2;
  // The dash is as long as the whole circle, and its offset hides the unused share. With a radius
  // of 7 and a ratio of 0.25, about 33 of 44 are hidden and 11 are drawn.
  const circumference = 2 * Math.PI * radius;
  const circle = { cx: size / 2, cy: size / 2, r: radius, fill: "none", strokeWidth: STROKE };
  return (
    <View aria-hidden style={{ transform: [{ rotate: "-90deg" }] }}>
      <Svg width={size} height={size}>
        <Circle {...circle} stroke={isMeasured ? colors.border : colors.faint} />
        {drawRatio > 0 && (
          <Circle
            {...circle}
            stroke={state === "over-limit" ? colors.danger : colors.primary}
            strokeDasharray={[circumference, circumference]}
            strokeDashoffset={circumference * (1 - drawRatio)}
            strokeLinecap="round"
          />
        )}
      </Svg>
    </View>
  );
}
