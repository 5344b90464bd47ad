/*
 * Lays a backdrop and a panel over the page and handles the ways to close them. `visible` and
 * `interactive` together decide whether the layer takes input, and useExitAnimation derives from
 * them whether it is rendered and whether it moves. DrawerSlide reports the end of a closing slide
 * through onClosed, which lets the layer unmount.
 */
import { type ReactNode, useState } from "react";
import { Platform, Pressable, StyleSheet, View } from "react-native";
import { InertView } from "@/ui/kit/modals/inert-view";
import { useReturnedFocus } from "@/ui/kit/modals/use-returned-focus";
import { useReduceMotion } from "@/ui/kit/use-reduce-motion";
import { useTheme } from "@/ui/theme/provider";
import { DrawerSlide } from "./slide";
import { useLayerClosing } from "./use-layer-closing";

interface WorkspaceDrawerLayerProps {
  readonly children: ReactNode;
  readonly visible: boolean;
  /** False while another screen is about to cover the drawer, or does. */
  readonly interactive: boolean;
  readonly width: number;
  readonly onClose: () => void;
}

/** Dims the screen and slides a panel over it from the left. */
export function WorkspaceDrawerLayer({
  children,
  visible,
  interactive,
  width,
  onClose,
}: WorkspaceDrawerLayerProps) {
  const { colors } = useTheme();
  // Turns false as soon as closing begins, so during the slide out the panel is inert and the
  // backdrop can't call onClose again.
  const active = visible && interactive;
  const { shown, animated, onClosed } = useExitAnimation(visible, interactive);
  useLayerClosing(active, onClose);
  // Also true for a hidden drawer while another screen covers it, so the flag turns false only
  // when the drawer is closed and nothing is over it.
  useReturnedFocus(visible || !interactive);
  // Must stay below the hooks, which React needs in the same order on each render.
  if (!shown) return null;

  const backdrop = (
    <View aria-hidden={!active} style={[styles.fill, { backgroundColor: colors.backdrop }]}>
      <Pressable
        role="button"
        aria-label="关闭导航"
        tabIndex={Platform.OS === "web" ? -1 : 0} // a keyboard uses Escape instead
        disabled={!active}
        onPress={onClose}
        style={styles.backdropButton}
      />
    </View>
  );
  const panel = (
    <InertView inert={!active} style={styles.fill}>
      {children}
    </InertView>
  );
  return (
    // Captures touches while sliding out too, so that none reaches the page.
    <View style={[styles.layer, { pointerEvents: interactive ? "auto" : "none" }]}>
      <DrawerSlide
        backdrop={backdrop}
        panel={panel}
        width={width}
        open={visible}
        animated={animated}
        onClosed={onClosed}
      />
    </View>
  );
}

/** Keeps the layer mounted until its closing animation ends. */
function useExitAnimation(visible: boolean, interactive: boolean) {
  // Anything but an explicit false counts as no motion.
  const allowsMotion = useReduceMotion() === false;
  const [shown, setShown] = useState(visible);
  const [last, setLast] = useState({ visible, interactive });

  // When `visible` turns false with motion allowed and `interactive` true before and after, this
  // is true and the layer stays until onClosed. If `interactive` was or becomes false, the layer
  // goes at once.
  const slidesOut = shown && allowsMotion && interactive && last.interactive;
  const isShown = visible || slidesOut;
  // Setting state while rendering makes React render again straight away. Without the comparison,
  // the new object would do so endlessly.
  if (last.visible !== visible || last.interactive !== interactive) {
    setLast({ visible, interactive });
  }
  // Records the decision: on the repeated render `last` already equals the props, and only `shown`
  // being false keeps a layer that closed without a slide from returning.
  if (shown !== isShown) setShown(isShown);
  return { shown: isShown, animated: allowsMotion && interactive, onClosed: () => setShown(false) };
}

const styles = StyleSheet.create({
  layer: { position: "absolute", inset: 0, overflow: "hidden", zIndex: 10 },
  fill: { flex: 1 },
  backdropButton: { flex: 1, cursor: "auto" },
});
