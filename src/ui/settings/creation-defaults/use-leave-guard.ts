import { useNavigation } from "expo-router";
import { usePreventRemove } from "expo-router/react-navigation";
import { useEffect, useState } from "react";
import { useBrowserLeaveGuard } from "./use-browser-leave-guard";

export type Leave = () => void;

/**
 * Holds everybody who leaves the page while `holds`, and hands over how to go on. Whoever is let go
 * by the function that it gives back is not asked again.
 */
export function useLeaveGuard(
  holds: boolean,
  goBack: Leave,
  onHeld: (leave: Leave) => void,
): (leave: Leave) => void {
  const navigation = useNavigation();
  const [released, setReleased] = useState<{ readonly leave: Leave } | null>(null);
  const isHolding = holds && released === null;
  usePreventRemove(isHolding, ({ data }) => onHeld(() => navigation.dispatch(data.action)));
  useBrowserLeaveGuard(isHolding, () => onHeld(goBack));
  // Only once the guards above are off.
  useEffect(() => released?.leave(), [released]);
  return (leave) => setReleased({ leave });
}
