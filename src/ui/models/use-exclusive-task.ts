import { useRef, useState } from "react";

/**
 * Runs one task at a time and tells the name of the one running. A task started meanwhile is
 * ignored, even after a second tap that comes before the buttons are drawn as busy.
 */
export function useExclusiveTask<Name extends string>() {
  const [running, setRunning] = useState<Name | null>(null);
  const lock = useRef(false);
  const runExclusive = async (name: Name, task: () => Promise<void>) => {
    if (lock.current) return;
    lock.current = true;
    setRunning(name);
    await task().finally(() => {
      lock.current = false;
      setRunning(null);
    });
  };
  return [running, runExclusive] as const;
}
