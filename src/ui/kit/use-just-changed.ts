import { useEffect, useState } from "react";

const DOUBLE_TAP_MS = 300;

/**
 * Whether `shown` has changed a moment ago. A press then may be the second half of a double tap on
 * what stood in the same place before. `before` is what stood there when the component mounted.
 */
export function useJustChanged(shown: string | number, before = shown): boolean {
  const [settled, setSettled] = useState(before);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(shown), DOUBLE_TAP_MS);
    return () => clearTimeout(timer);
  }, [shown]);
  return settled !== shown;
}
