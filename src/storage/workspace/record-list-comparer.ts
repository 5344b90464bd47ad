/**
 * Compares lists of records deeply. Equal pairs are cached, weakly keyed by the newer record: a
 * novel's summary names all its chapters, and is compared at every load of the registries.
 */
export class RecordListComparer {
  private readonly known = new WeakMap<object, object>();

  areEqual(stored: readonly object[], found: readonly object[]): boolean {
    return (
      stored.length === found.length &&
      found.every((record, i) => {
        const former = stored[i];
        return former !== undefined && this.records(former, record);
      })
    );
  }

  private records(stored: object, found: object): boolean {
    if (this.known.get(found) === stored) return true;
    if (!isSame(stored, found)) return false;
    this.known.set(found, stored);
    return true;
  }
}

/** Deep equality of plain data. Unlike comparing JSON texts, it stops at the first difference. */
function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  const [fieldsOfA, fieldsOfB] = [Object.entries(a), new Map(Object.entries(b))];
  return (
    fieldsOfA.length === fieldsOfB.size &&
    fieldsOfA.every(([name, value]) => fieldsOfB.has(name) && isSame(value, fieldsOfB.get(name)))
  );
}
