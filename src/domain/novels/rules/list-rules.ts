import { byId } from "@/domain/core/lists/by-id";
import { validateUniqueValues } from "@/domain/core/lists/distinct";
import { countsUpWithin } from "@/domain/core/lists/in-order";
import type { IssuePath, ReportIssue } from "@/domain/core/schema";

export function validateIds(
  entries: readonly { readonly id: string }[],
  place: IssuePath,
  label: string,
  addIssue: ReportIssue,
): void {
  if (byId(entries).size === entries.length) return;
  const ids = entries.map(({ id }) => id);
  validateUniqueValues(ids, (position) => [...place, position, "id"], label, addIssue);
}

/** Entries are numbered 1, 2, 3 and so on, in whatever sequence they are stored. */
export function validateOrder<Field extends string>(
  entries: readonly { readonly [F in Field]: number }[],
  field: Field,
  place: IssuePath,
  label: string,
  addIssue: ReportIssue,
): void {
  if (entries.every((entry, position) => entry[field] === position + 1)) return;
  const numbers = entries.map((entry, position): OrderedEntry => [position, entry[field]]);
  validateContiguousOrder(numbers, (i) => [...place, i, field], label, addIssue);
}

/** The same within each group; the group's name joins the label. */
export function validateOrderWithin<Group extends string, Field extends string>(
  entries: readonly ({ readonly [G in Group]: string } & { readonly [F in Field]: number })[],
  group: Group,
  field: Field,
  place: IssuePath,
  label: string,
  addIssue: ReportIssue,
): void {
  if (countsUpWithin(entries, field, (entry) => entry[group])) return;
  const groups = groupOrderedEntries(
    entries,
    (entry) => entry[group],
    (entry) => entry[field],
  );
  for (const [key, numbers] of groups) {
    validateContiguousOrder(numbers, (i) => [...place, i, field], `${label} ${key}`, addIssue);
  }
}

/** An entry's place in its list, and the order number that it carries. */
type OrderedEntry = readonly [position: number, order: number];

function groupOrderedEntries<T>(
  items: readonly T[],
  keyOf: (item: T) => string,
  orderOf: (item: T) => number,
): Map<string, OrderedEntry[]> {
  const groups = new Map<string, OrderedEntry[]>();
  items.forEach((item, position) => {
    const entry: OrderedEntry = [position, orderOf(item)];
    const group = groups.get(keyOf(item));
    if (group) group.push(entry);
    else groups.set(keyOf(item), [entry]);
  });
  return groups;
}

function validateContiguousOrder(
  entries: readonly OrderedEntry[],
  pathOf: (position: number) => IssuePath,
  label: string,
  addIssue: ReportIssue,
): void {
  const sorted = entries.toSorted(([, a], [, b]) => a - b);
  sorted.forEach(([position, order], place) => {
    if (order !== place + 1) {
      addIssue(pathOf(position), `${label} order must be unique and contiguous from 1.`);
    }
  });
}
