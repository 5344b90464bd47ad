type Listener = (event: { readonly data: unknown }) => void;

/**
 * Joins the two halves of pdf.js on one thread. Its own port calls `structuredClone(x, null)`,
 * which throws on the phone, and would copy the whole file there byte by byte.
 */
export class LoopbackPort {
  private readonly listeners = new Set<Listener>();

  addEventListener(_type: "message", listener: Listener): void {
    this.listeners.add(listener);
  }

  postMessage(message: unknown): void {
    const data = copyOf(message); // the sender goes on to reuse its objects
    void Promise.resolve().then(() => {
      for (const listener of this.listeners) listener({ data });
    });
  }
}

/** Copies lists and plain objects; bytes and errors are shared. */
function copyOf(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(copyOf);
  if (typeof value !== "object" || value === null) return value;
  const prototype = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, copyOf(field)]));
}
