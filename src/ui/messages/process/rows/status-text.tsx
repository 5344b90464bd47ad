import { useEffect, useState } from "react";
import { Animated, Easing, Platform, StyleSheet, Text, type TextStyle, View } from "react-native";
import { useReduceMotion } from "@/ui/kit/use-reduce-motion";
import { spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";

interface StatusTextProps {
  readonly children: string;
  readonly style: TextStyle;
}

const SWEEP_MS = 1800;
const BAND_WIDTH = spacing.xl;

/** A label across which a light band sweeps while its work runs. */
export function ProcessingStatusText({
  active,
  ...text
}: StatusTextProps & { readonly active: boolean }) {
  return active ? <ActiveText {...text} /> : <Text {...text} />;
}

function ActiveText({ children, style }: StatusTextProps) {
  const reduceMotion = useReduceMotion();
  const [width, setWidth] = useState(0);
  return (
    <View style={styles.box}>
      <Text style={style} onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}>
        {children}
      </Text>
      {reduceMotion === false && width > 0 && (
        <Shimmer width={width} style={style}>
          {children}
        </Shimmer>
      )}
    </View>
  );
}

/** The band clips a brighter copy of the text, which moves against it and so stays in place. */
function Shimmer({ children, style, width }: StatusTextProps & { readonly width: number }) {
  const { colors } = useTheme();
  const [progress] = useState(() => new Animated.Value(0));
  useEffect(() => {
    const sweep = Animated.loop(
      Animated.timing(progress, {
        toValue: 1,
        duration: SWEEP_MS,
        easing: Easing.linear,
        isInteraction: false,
        useNativeDriver: Platform.OS !== "web",
      }),
    );
    sweep.start();
    return () => sweep.stop();
  }, [progress]);

  const moving = (from: number, to: number) => ({
    transform: [
      { translateX: progress.interpolate({ inputRange: [0, 1], outputRange: [from, to] }) },
    ],
  });
  const opacity = progress.interpolate({ inputRange: [0, 0.2, 0.8, 1], outputRange: [0, 1, 1, 0] });
  return (
    <View aria-hidden style={styles.layer}>
      <Animated.View style={[styles.band, { opacity }, moving(-BAND_WIDTH, width)]}>
        <Animated.View style={[{ width: Math.ceil(width) }, moving(BAND_WIDTH, -width)]}>
          <Text style={[style, { color: colors.ink }]}>{children}</Text>
        </Animated.View>
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  box: { flexShrink: 1, minWidth: 0 },
  layer: { position: "absolute", inset: 0, overflow: "hidden", pointerEvents: "none" },
  band: { width: BAND_WIDTH, height: "100%", overflow: "hidden" },
});
