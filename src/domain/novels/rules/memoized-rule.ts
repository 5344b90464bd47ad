import type { ReportIssue } from "@/domain/core/schema";

type Rule<Parts> = (parts: Parts, addIssue: ReportIssue) => void;

/**
 * Memoizes a rule: it is skipped for inputs that passed together before, compared by identity. The
 * rule must read nothing but the inputs that it is given.
 */
export function memoizedRule<Parts extends object>(rule: Rule<Parts>): Rule<Parts> {
  /** Keyed weakly by the first input, so the entry is collected with it. */
  const passed = new WeakMap<object, Parts>();
  return (parts, addIssue) => {
    const [first] = Object.values(parts);
    const before = passed.get(first);
    if (before && hasSameParts(parts, before)) return;
    let isSound = true;
    rule(parts, (path, message) => {
      isSound = false;
      addIssue(path, message);
    });
    if (isSound) passed.set(first, parts);
  };
}

function hasSameParts<Parts extends object>(parts: Parts, passed: Parts): boolean {
  for (const name in parts) if (parts[name] !== passed[name]) return false;
  return true;
}
