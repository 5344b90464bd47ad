import { useEffect, useState } from "react";

const UNNOTICED_MS = 200;

/**
 * True once something has gone on for a while, or from the start: what is over sooner must not make
 * the screen flicker. For looks alone: who acts asks the store.
 */
export function useLasting(goesOn: boolean): boolean {
  const [lasts, setLasts] = useState(goesOn);
  useEffect(() => {
    if (!goesOn) return;
    const timer = setTimeout(() => setLasts(true), UNNOTICED_MS);
    return () => {
      clearTimeout(timer);
      setLasts(false);
    };
  }, [goesOn]);
  return goesOn && lasts;
}
