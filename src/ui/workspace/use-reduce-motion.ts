import { useEffect, useState } from "react";
import { AccessibilityInfo } from "react-native";

/** Whether the author asked the device for less motion; null until it has answered. */
export function useReduceMotion(): boolean | null {
  const [reduceMotion, setReduceMotion] = useState<boolean | null>(null);
  useEffect(() => {
    let current = true;
    const answer = (reduced: boolean) => {
      if (current) setReduceMotion((known) => known ?? reduced); // a change since then is newer
    };
    AccessibilityInfo.isReduceMotionEnabled().then(answer, () => {}); // stays unknown
    const changes = AccessibilityInfo.addEventListener("reduceMotionChanged", setReduceMotion);
    return () => {
      current = false;
      changes.remove();
    };
  }, []);
  return reduceMotion;
}
