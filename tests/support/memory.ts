import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** Whether an object is still reachable after a garbage collection. */
export async function isStillHeld(watched: WeakRef<object>): Promise<boolean> {
  await setImmediate(); // a WeakRef keeps its target alive until the current job ends
  setFlagsFromString("--expose-gc");
  runInNewContext("gc()");
  return watched.deref() !== undefined;
}
