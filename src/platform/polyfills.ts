// What we add to the phone's engine (Hermes). Loaded before any other module of the app.

// Hermes has `toReversed` and `with`, but not `toSorted`.
if (!Array.prototype.toSorted) {
  Object.defineProperty(Array.prototype, "toSorted", {
    configurable: true,
    writable: true,
    value<T>(this: readonly T[], compare?: (a: T, b: T) => number): T[] {
      return [...this].sort(compare);
    },
  });
}
