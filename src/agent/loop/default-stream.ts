// The app sets no default: each of its agents brings its own stream function.
import type { StreamFn } from "./config";

let defaultStreamFn: StreamFn | undefined;

/** @public for hosts other than the app */
export function setDefaultStreamFn(streamFn: StreamFn | undefined): void {
  defaultStreamFn = streamFn;
}

export function getDefaultStreamFn(): StreamFn {
  if (defaultStreamFn) return defaultStreamFn;
  throw new Error(
    "No default stream function configured. Pass streamFn explicitly or call setDefaultStreamFn().",
  );
}
