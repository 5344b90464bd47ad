/*
 * Keeps a drawer panel and its dimmed backdrop above the page, and mounted until the closing slide
 * is over. `useSliding` holds the animated openness and decides whether the layer is rendered; the
 * component derives the fade and the panel's position from it. Input counts only while the layer
 * is both visible and interactive, so a panel that is sliding out is already inert.
 */
import { type ReactNode, useLayoutEffect, useState } from "react";
import { Animated, Easing, Platform, Pressable, StyleSheet, View } from "react-native";
import { useTheme } from "@/ui/theme/theme-provider";
import { InertView } from "@/ui/workspace/inert-view";
import { useReduceMotion } from "@/ui/workspace/use-reduce-motion";
import { useReturnedFocus } from "./layer-focus";
import { useLayerClosing } from "./use-layer-closing";

interface WorkspaceDrawerLayerProps {
  readonly children: ReactNode;
  readonly visible: boolean;
  /** False while another screen is about to cover the drawer, or does. */
  readonly interactive: boolean;
  readonly width: number;
  readonly onClose: () => void;
}

const OPENING = { toValue: 1, duration: 240, easing: Easing.out(Easing.cubic) };
const CLOSING = { toValue: 0, duration: 180, easing: Easing.inOut(Easing.cubic) };

/** Dims the screen and slides a panel over it from the left. */
export function WorkspaceDrawerLayer({
  children,
  visible,
  interactive,
  width,
  onClose,
}: WorkspaceDrawerLayerProps) {
  const { colors } = useTheme();
  const active = visible && interactive;
  const { openness, shown } = useSliding(visible, interactive);
  useLayerClosing(active, onClose);
  useReturnedFocus(visible);
  // This return has to stay below the hooks, which must run in the same order on each render.
  if (!shown) return null;

  // With a width of 320, an openness of 0.5 puts the panel at -160.
  const translateX = openness.interpolate({ inputRange: [0, 1], outputRange: [-width, 0] });
  return (
    // Also while it slides out it takes the touches, so that none falls through to the page.
    <View style={[styles.layer, { pointerEvents: interactive ? "auto" : "none" }]}>
      <Animated.View
        aria-hidden={!active}
        style={[styles.backdrop, { backgroundColor: colors.backdrop, opacity: openness }]}
      >
        <Pressable
          role="button"
          aria-label="关闭导航"
          tabIndex={Platform.OS === "web" ? -1 : 0} // a keyboard has Escape for it
          disabled={!active}
          onPress={onClose}
          style={styles.backdropButton}
        />
      </Animated.View>
      <Animated.View style={[styles.panel, { width, transform: [{ translateX }] }]}>
        <InertView inert={!active} style={styles.content}>
          {children}
        </InertView>
      </Animated.View>
    </View>
  );
}

/** How far the layer is open, from 0 to 1, and whether any of it can be seen. */
function useSliding(visible: boolean, interactive: boolean) {
  const [openness] = useState(() => new Animated.Value(0));
  // Only an explicit `false` allows motion; while the preference is unknown the layer jumps into
  // place.
  const moves = useReduceMotion() === false;
  const [shown, setShown] = useState(visible);
  // The props of the previous render, needed to see whether the layer was interactive before this
  // change.
  const [last, setLast] = useState({ visible, interactive });

  // A closing layer stays only if it was and still is interactive. When another screen covers it,
  // or has just done so, it goes at once instead of sliding.
  const slidesOut = shown && moves && interactive && last.interactive;
  const isShown = visible || slidesOut;
  if (last.visible !== visible || last.interactive !== interactive) {
    setLast({ visible, interactive });
  }
  // Set during render, so React renders again before it paints. The comparison ends the loop as
  // soon as both values agree.
  if (shown !== isShown) setShown(isShown);

  useLayoutEffect(() => {
    // No slide here: the value goes straight to its end, which also returns a hidden layer to 0
    // for its next opening.
    if (!shown || !moves || !interactive) {
      openness.setValue(visible ? 1 : 0);
      return;
    }
    const slide = Animated.timing(openness, {
      ...(visible ? OPENING : CLOSING),
      useNativeDriver: Platform.OS !== "web",
    });
    slide.start(({ finished }) => {
      // Only a slide that ran to its end hides the layer. One cut short by reopening reports
      // `finished` as false and leaves it mounted.
      if (finished && !visible) setShown(false);
    });
    return () => slide.stop();
  }, [openness, shown, moves, interactive, visible]);

  return { openness, shown: isShown };
}

const styles = StyleSheet.create({
  layer: { position: "absolute", inset: 0, overflow: "hidden", zIndex: 10 },
  backdrop: { position: "absolute", inset: 0 },
  backdropButton: { flex: 1, cursor: "auto" },
  panel: { position: "absolute", top: 0, bottom: 0, left: 0 },
  content: { flex: 1 },
});
