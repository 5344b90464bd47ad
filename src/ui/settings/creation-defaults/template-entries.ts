/** One entry of a template that the author names and arranges. */
export interface TemplateEntry {
  readonly key: string;
  readonly title: string;
}

/** Adds an entry whose key and title are free: "剧情结构7" after six stages. */
export function withNewEntry<Entry extends TemplateEntry>(
  entries: readonly Entry[],
  label: string,
  create: (entry: TemplateEntry) => Entry,
): readonly Entry[] {
  const taken = new Set(entries.flatMap(({ key, title }) => [key, title]));
  let number = entries.length + 1;
  while (taken.has(`${label}${number}`) || taken.has(`custom_${number}`)) number += 1;
  return [...entries, create({ key: `custom_${number}`, title: `${label}${number}` })];
}

/** Swaps the entry at `index` with the next one. */
export function withSwapped<Entry>(entries: readonly Entry[], index: number): readonly Entry[] {
  const [first, second] = entries.slice(index, index + 2);
  if (first === undefined || second === undefined) return entries;
  return entries.with(index, second).with(index + 1, first);
}

/**
 * Deep equality. Unedited entries keep their identity, so a keystroke in one of thousands of
 * entries doesn't compare the others.
 */
export function isSameTemplate(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (!isObject(one) || !isObject(other)) return false;
  const keys = Object.keys(one);
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => key in other && isSameTemplate(one[key], other[key]))
  );
}

function isObject(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === "object" && value !== null;
}
