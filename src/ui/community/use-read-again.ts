import { useEffect, useEffectEvent, useState } from "react";

/**
 * Reads a form's source once more when the form comes back, as soon as no other request is running: it
 * outlives its page, and the source may have changed since. True until then.
 */
export function useReadAgain(isKept: boolean, pending: boolean, read: () => Promise<void>) {
  const [isOutdated, setOutdated] = useState(isKept);
  const start = useEffectEvent(() => {
    setOutdated(false);
    void read();
  });
  useEffect(() => {
    if (isOutdated && !pending) start();
  }, [isOutdated, pending]);
  return isOutdated;
}
