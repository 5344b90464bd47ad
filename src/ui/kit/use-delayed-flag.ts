import { useEffect, useState } from "react";

const DELAY_MS = 200;

/**
 * Follows `flag`, but turns true only after a short delay (or at once on mount), so that a brief
 * busy state doesn't flicker. For appearance only: actions must check the store.
 */
export function useDelayedFlag(flag: boolean): boolean {
  const [hasElapsed, setHasElapsed] = useState(flag);
  useEffect(() => {
    if (!flag) return;
    const timer = setTimeout(() => setHasElapsed(true), DELAY_MS);
    return () => {
      clearTimeout(timer);
      setHasElapsed(false);
    };
  }, [flag]);
  return flag && hasElapsed;
}
