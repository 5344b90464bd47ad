/*
 * Wraps BarButton so that the button can take the focus as it appears.
 */
import { useEffect, useRef } from "react";
import type { View } from "react-native";
import type { IconName } from "@/ui/kit/controls/app-icon";
import { BarButton } from "@/ui/kit/controls/bar-button";
import { moveFocus } from "./move-focus";

interface DrawerIconButtonProps {
  readonly icon: IconName;
  readonly label: string;
  /** For the first control of a layer, where a screen reader starts. */
  readonly focusOnMount?: boolean;
  readonly onPress: () => void;
}

export function DrawerIconButton({ focusOnMount = false, ...button }: DrawerIconButtonProps) {
  const ref = useRef<View>(null);
  // An effect, because the ref is filled only once the button is mounted. Turning `focusOnMount`
  // on later moves the focus as well.
  useEffect(() => {
    if (focusOnMount && ref.current) moveFocus(ref.current);
  }, [focusOnMount]);
  return <BarButton {...button} ref={ref} />;
}
