import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** Whether anything still holds an object, once all that nothing holds has been cleared away. */
export async function isStillHeld(watched: WeakRef<object>): Promise<boolean> {
  await setImmediate(); // a weak reference holds its object until the end of the turn that made it
  setFlagsFromString("--expose-gc");
  runInNewContext("gc()");
  return watched.deref() !== undefined;
}
