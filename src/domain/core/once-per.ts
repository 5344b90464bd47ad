/** Makes a value once for each source, and keeps it as long as the source lives. */
export function oncePer<Source extends object, T extends object>(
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
