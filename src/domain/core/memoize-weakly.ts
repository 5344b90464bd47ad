/** Memoizes a function by the identity of its argument. An entry is collected with its key. */
export function memoizeWeakly<Source extends object, T extends object>(
  make: (source: Source) => T,
): (source: Source) => T {
  const made = new WeakMap<Source, T>();
  return (source) => {
    const known = made.get(source);
    if (known) return known;
    const value = make(source);
    made.set(source, value);
    return value;
  };
}
