/*
 * Slides a panel in from the left and fades its backdrop, both driven by one value that runs from
 * 0 (closed) to 1 (open). A change of `open` or `moves` stops the running slide and starts the
 * next from wherever the value is.
 */
import { type ReactNode, useEffectEvent, useLayoutEffect, useState } from "react";
import { Animated, Easing, StyleSheet } from "react-native";

export interface DrawerSlideProps {
  /** Covers the screen, and fades as the panel slides. */
  readonly backdrop: ReactNode;
  readonly panel: ReactNode;
  readonly width: number;
  readonly open: boolean;
  /** False where both have to be in their place at once. */
  readonly moves: boolean;
  /** Called when the panel has slid out. */
  readonly onGone: () => void;
}

const OPENING = { toValue: 1, duration: 200, easing: Easing.out(Easing.cubic) };
const CLOSING = { toValue: 0, duration: 180, easing: Easing.inOut(Easing.cubic) };

export function DrawerSlide({ backdrop, panel, width, open, moves, onGone }: DrawerSlideProps) {
  const [openness] = useState(() => new Animated.Value(0));
  // Reads the latest `onGone` without making it a dependency, so a new callback does not restart
  // the slide.
  const gone = useEffectEvent(onGone);
  useLayoutEffect(() => {
    if (!moves) {
      openness.setValue(open ? 1 : 0);
      return;
    }
    const slide = Animated.timing(openness, {
      ...(open ? OPENING : CLOSING),
      useNativeDriver: true,
    });
    slide.start(({ finished }) => {
      // A slide that is stopped early reports `finished` as false, so reopening halfway does not
      // call `onGone`.
      if (finished && !open) gone();
    });
    return () => slide.stop();
  }, [openness, open, moves]);

  // With a width of 300, an openness of 0.25 puts the panel at -225.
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
