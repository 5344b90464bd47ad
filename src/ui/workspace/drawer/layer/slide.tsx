/*
 * Drives the panel's position and the backdrop's opacity from one animated value, `openness`,
 * where 0 is closed and 1 is open. A change of `open` or `animated` stops the running slide and
 * starts the next from where the value stands.
 */
import { type ReactNode, useEffectEvent, useLayoutEffect, useState } from "react";
import { Animated, Easing, StyleSheet } from "react-native";

export interface DrawerSlideProps {
  /** Covers the screen, and fades as the panel slides. */
  readonly backdrop: ReactNode;
  readonly panel: ReactNode;
  readonly width: number;
  readonly open: boolean;
  /** False to skip the animation. */
  readonly animated: boolean;
  /** Called when the panel has slid out. */
  readonly onClosed: () => void;
}

const OPENING = { toValue: 1, duration: 200, easing: Easing.out(Easing.cubic) };
const CLOSING = { toValue: 0, duration: 180, easing: Easing.inOut(Easing.cubic) };

export function DrawerSlide({
  backdrop,
  panel,
  width,
  open,
  animated,
  onClosed,
}: DrawerSlideProps) {
  // Starts at 0 even if mounted open, so that the first effect has a way to slide.
  const [openness] = useState(() => new Animated.Value(0));
  // Calls the latest onClosed without being a dependency; otherwise a new function from the parent
  // would restart the slide.
  const notifyClosed = useEffectEvent(onClosed);
  useLayoutEffect(() => {
    // Jumps to the end without calling onClosed, so the parent can't wait for it here.
    if (!animated) {
      openness.setValue(open ? 1 : 0);
      return;
    }
    const slide = Animated.timing(openness, {
      ...(open ? OPENING : CLOSING),
      useNativeDriver: true,
    });
    // `finished` is false when stop() cuts the slide short, so reopening midway doesn't report a
    // close.
    slide.start(({ finished }) => {
      if (finished && !open) notifyClosed();
    });
    return () => slide.stop();
  }, [openness, open, animated]);

  // With a width of 360, an openness of 0.5 puts the panel at -180.
  const translateX = openness.interpolate({ inputRange: [0, 1], outputRange: [-width, 0] });
  return (
    <>
      <Animated.View style={[styles.backdrop, { opacity: openness }]}>{backdrop}</Animated.View>
      <Animated.View style={[styles.panel, { width, transform: [{ translateX }] }]}>
        {panel}
      </Animated.View>
    </>
  );
}

const styles = StyleSheet.create({
  backdrop: { position: "absolute", inset: 0 },
  panel: { position: "absolute", top: 0, bottom: 0, left: 0 },
});
