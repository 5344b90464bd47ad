import type { ReportIssue } from "@/domain/core/schema";

type Rule<Parts> = (parts: Parts, addIssue: ReportIssue) => void;

/** For parts of which a rule reads only some: whether a new one is as good as one that passed. */
type Likenesses<Parts> = {
  readonly [Name in keyof Parts]?: (part: Parts[Name], passed: Parts[Name]) => boolean;
};

/**
 * The same rule, which does not look again at parts that it has passed together. An edit leaves most
 * lists of a novel the very same objects, so the rule must read nothing but the parts it is given.
 */
export function passingOnce<Parts extends object>(
  rule: Rule<Parts>,
  likenesses: NoInfer<Likenesses<Parts>> = {},
): Rule<Parts> {
  /** By the first of the parts: with that one, the memory of them goes. */
  const passed = new WeakMap<object, Parts>();
  const areAlike = (parts: Parts, before: Parts) => {
    for (const name in parts) {
      if (parts[name] === before[name]) continue;
      if (!likenesses[name]?.(parts[name], before[name])) return false;
    }
    return true;
  };
  return (parts, addIssue) => {
    const [first] = Object.values(parts);
    const before = passed.get(first);
    if (before && areAlike(parts, before)) {
      passed.set(first, parts); // an old list that stays here would keep later ones from going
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

/** Two lists are alike whose records have the same values in these fields, place for place. */
export function sameIn<const Field extends string>(...fields: readonly Field[]) {
  return <T extends Readonly<Record<Field, unknown>>>(list: readonly T[], passed: readonly T[]) =>
    list.length === passed.length &&
    list.every(
      (record, i) => record === passed[i] || fields.every((f) => record[f] === passed[i]?.[f]),
    );
}

/** A list is as good as one that passed when such records were taken out, and nothing else changed. */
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
