/*
 * Gives calendar time for dates and a monotonic reading for durations.
 */
import type { Clock } from "@/platform/platform";

export const systemClock: Clock = {
  now: () => Date.now(),
  elapsed: () => performance.now(),
};
