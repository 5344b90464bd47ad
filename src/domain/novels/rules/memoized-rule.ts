import type { ReportIssue } from "@/domain/core/schema";

type Rule<Parts> = (parts: Parts, addIssue: ReportIssue) => void;

/**
 * For inputs that a rule reads only in part: whether a new one is equivalent to one that passed.
 */
type Equivalences<Parts> = {
  readonly [Name in keyof Parts]?: (part: Parts[Name], passed: Parts[Name]) => boolean;
};

/**
 * Memoizes a rule: it is skipped for inputs that passed together before, compared by identity. The
 * rule must read nothing but the inputs that it is given.
 */
export function memoizedRule<Parts extends object>(
  rule: Rule<Parts>,
  equivalences: NoInfer<Equivalences<Parts>> = {},
): Rule<Parts> {
  /** Keyed weakly by the first input, so the entry is collected with it. */
  const passed = new WeakMap<object, Parts>();
  const areEquivalent = (parts: Parts, before: Parts) => {
    for (const name in parts) {
      if (parts[name] === before[name]) continue;
      if (!equivalences[name]?.(parts[name], before[name])) return false;
    }
    return true;
  };
  return (parts, addIssue) => {
    const [first] = Object.values(parts);
    const before = passed.get(first);
    if (before && areEquivalent(parts, before)) {
      passed.set(first, parts); // an old list kept here would keep later ones from being collected
      return;
    }
    let isSound = true;
    rule(parts, (path, message) => {
      isSound = false;
      addIssue(path, message);
    });
    if (isSound) passed.set(first, parts);
  };
}

/** Two lists are equivalent when their records have the same values in these fields, in order. */
export function sameIn<const Field extends string>(...fields: readonly Field[]) {
  return <T extends Readonly<Record<Field, unknown>>>(list: readonly T[], passed: readonly T[]) =>
    list.length === passed.length &&
    list.every(
      (record, i) => record === passed[i] || fields.every((f) => record[f] === passed[i]?.[f]),
    );
}

/** A list is equivalent to one that passed when only such records were removed from it. */
export function lackingOnly<T>(mayGo: (record: T) => boolean) {
  return (list: readonly T[], passed: readonly T[]) => {
    let found = 0;
    for (const record of passed) {
      if (record === list[found]) found += 1;
      else if (!mayGo(record)) return false;
    }
    return found === list.length;
  };
}
