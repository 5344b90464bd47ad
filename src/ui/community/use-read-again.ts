import { useEffect, useEffectEvent, useState } from "react";

interface ReadAgain {
  /** What the form would publish may be out of date. */
  readonly isOutdated: boolean;
  /** Set after a read that failed. */
  readonly retry: (() => void) | undefined;
}

/**
 * Reads a form's source once more when the form comes back, as soon as no other request is running: it
 * outlives its page, and the source may have changed since. `read` tells whether that has worked.
 */
export function useReadAgain(
  isKept: boolean,
  pending: boolean,
  read: () => Promise<boolean>,
): ReadAgain {
  const [progress, setProgress] = useState<"due" | "reading" | "failed" | "done">(
    isKept ? "due" : "done",
  );
  const start = useEffectEvent(async () => {
    setProgress("reading");
    setProgress((await read()) ? "done" : "failed");
  });
  useEffect(() => {
    if (progress === "due" && !pending) void start();
  }, [progress, pending]);
  return {
    isOutdated: progress !== "done",
    retry: progress === "failed" ? () => setProgress("due") : undefined,
  };
}
