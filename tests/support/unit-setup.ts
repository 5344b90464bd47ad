// The unit tests run the app's code with only what the phone's engine has, plus our polyfills.
import { removeWhatThePhoneLacks } from "./phone-engine";

Object.assign(globalThis, { __DEV__: true }); // freezes parsed records, as a development build does
removeWhatThePhoneLacks();
await import("@/platform/polyfills");

// Node's own `fetch` and the test runner need these, so they are hidden from the app's code only.
hideFromApp(AbortSignal.prototype, "reason");
hideFromApp(AbortSignal.prototype, "throwIfAborted");
for (const name of ["Atomics", "FinalizationRegistry", "WebAssembly"]) {
  hideFromApp(globalThis, name);
}

function hideFromApp(owner: object, name: string): void {
  const original = Object.getOwnPropertyDescriptor(owner, name);
  function get(this: unknown): unknown {
    const trace = { stack: "" };
    Error.captureStackTrace(trace, get);
    const caller = trace.stack.split("\n")[1] ?? "";
    if (/[\\/]src[\\/]/.test(caller) && !/node_modules|\.test\.ts/.test(caller)) return undefined;
    return original?.get ? original.get.call(this) : original?.value;
  }
  Object.defineProperty(owner, name, { configurable: true, get });
}
