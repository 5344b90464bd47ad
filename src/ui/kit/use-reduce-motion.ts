import { useEffect, useState } from "react";
import { AccessibilityInfo } from "react-native";

/** The system's reduced-motion setting; null until it is known. */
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
