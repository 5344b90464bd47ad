/**
 * What pdf.js needs for reading text, and the phone's engine or an older browser lacks. Its own
 * "legacy" build would bring these too, but replaces working built-ins for the whole app.
 */
export function installPdfJsPolyfills(): void {
  provide(Promise, "withResolvers", () => {
    const resolvers = {};
    const promise = new Promise((resolve, reject) => Object.assign(resolvers, { resolve, reject }));
    return { promise, ...resolvers };
  });
  provide(
    Promise,
    "try",
    (task: (...args: unknown[]) => unknown, ...args: unknown[]) =>
      new Promise((resolve) => resolve(task(...args))),
  );
  provide(Map.prototype, "getOrInsertComputed", getOrInsertComputed);
  provide(WeakMap.prototype, "getOrInsertComputed", getOrInsertComputed);
  provide(Math, "sumPrecise", (numbers: Iterable<number>) =>
    [...numbers].reduce((sum, number) => sum + number, 0),
  );
  provide(Uint8Array.prototype, "toHex", function (this: Uint8Array) {
    return Array.from(this, (byte) => byte.toString(16).padStart(2, "0")).join("");
  });
}

function getOrInsertComputed<K, V>(this: Map<K, V>, key: K, compute: (key: K) => V): V | undefined {
  if (!this.has(key)) this.set(key, compute(key));
  return this.get(key);
}

function provide(owner: object, name: string, value: unknown): void {
  if (name in owner) return;
  Object.defineProperty(owner, name, { configurable: true, writable: true, value });
}
