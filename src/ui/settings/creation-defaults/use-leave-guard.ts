import { useNavigation } from "expo-router";
import { usePreventRemove } from "expo-router/react-navigation";
import { useEffect, useState } from "react";
import { useBrowserLeaveGuard } from "./use-browser-leave-guard";

export type Leave = () => void;

/**
 * While `enabled`, blocks every attempt to leave the page and passes it to `onBlocked`. The
 * returned function turns the guard off and carries out such an attempt.
 */
export function useLeaveGuard(
  enabled: boolean,
  goBack: Leave,
  onBlocked: (leave: Leave) => void,
): (leave: Leave) => void {
  const navigation = useNavigation();
  const [released, setReleased] = useState<{ readonly leave: Leave } | null>(null);
  const isBlocking = enabled && released === null;
  usePreventRemove(isBlocking, ({ data }) => onBlocked(() => navigation.dispatch(data.action)));
  useBrowserLeaveGuard(isBlocking, () => onBlocked(goBack));
  // In an effect, so that it runs after the guards above are off.
  useEffect(() => released?.leave(), [released]);
  return (leave) => setReleased({ leave });
}
