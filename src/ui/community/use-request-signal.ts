import { useEffect, useRef } from "react";

/** Gives the signal for a new request, and aborts the one before. Unmounting aborts the last. */
export function useRequestSignal(): () => AbortSignal {
  const current = useRef<AbortController | null>(null);
  useEffect(() => () => current.current?.abort(), []);
  return () => {
    current.current?.abort();
    current.current = new AbortController();
    return current.current.signal;
  };
}
