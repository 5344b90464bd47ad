// Lists whose elements carry their place as a number. Two devices that each add an element give it
// the same number, and one that deletes an element changes those of all that follow.
import { grouped } from "@/domain/core/lists/grouped";
import { ownMember } from "@/domain/sync/canonical-json";
import { mergedOrder } from "./order";

export type JsonObject = Readonly<Record<string, unknown>>;

interface Numbering {
  /** The member that holds the number. */
  readonly number: string;
  /** The member by whose value the elements are numbered apart. */
  readonly group?: string;
}

/** By the names of the members that hold the lists, in novels and in the characters of a story. */
const NUMBERED_LISTS: Readonly<Record<string, Numbering>> = {
  worldbuilding: { number: "order" },
  items: { number: "order" },
  characterTypes: { number: "order" },
  characters: { number: "order", group: "group" },
  volumes: { number: "order" },
  arcs: { number: "order", group: "volumeId" },
  chapterCards: { number: "narrativeOrder", group: "volumeId" },
  storyEvents: { number: "storyOrder" },
  storyPlots: { number: "order", group: "arcId" },
  narrativePlacements: { number: "orderInChapter", group: "chapterCardId" },
  beats: { number: "order" },
};

/** Undefined for a list whose order is that of its elements. */
export function numberingOf(name: string, elements: readonly JsonObject[]): Numbering | undefined {
  const numbering = ownMember(NUMBERED_LISTS, name);
  const isNumbered = (element: JsonObject) => typeof element[numbering?.number ?? ""] === "number";
  return elements.every(isNumbered) ? numbering : undefined;
}

export function withoutNumber(element: JsonObject | undefined, numbering: Numbering | undefined) {
  if (element === undefined || numbering === undefined) return element;
  const { [numbering.number]: _, ...others } = element;
  return others;
}

type Elements = ReadonlyMap<string, JsonObject>;

interface Versions {
  readonly base: Elements;
  readonly local: Elements;
  readonly remote: Elements;
  readonly preferred: Elements | undefined;
}

/** Numbers the merged elements by the merged order. Undefined when the sides disagree about it. */
export function numberedAgain(
  merged: Elements,
  { base, local, remote, preferred }: Versions,
  { number, group }: Numbering,
): readonly JsonObject[] | undefined {
  const groupOf = (element: JsonObject) => (group === undefined ? null : element[group]);
  const byGroup = (elements: Elements) => {
    const ordered = [...elements].sort(([, a], [, b]) => Number(a[number]) - Number(b[number]));
    return grouped(ordered, ([, element]) => groupOf(element));
  };
  const [before, here, there] = [byGroup(base), byGroup(local), byGroup(remote)];
  const wanted = preferred && byGroup(preferred);
  const numbers = new Map<string, number>();
  for (const name of new Set([...merged.values()].map(groupOf))) {
    const idsIn = (groups: typeof here) => (groups.get(name) ?? []).map(([id]) => id);
    const order = mergedOrder(idsIn(before), idsIn(here), idsIn(there), wanted && idsIn(wanted));
    if (order === undefined) return undefined;
    const kept = order.filter((id) => {
      const element = merged.get(id);
      return element !== undefined && groupOf(element) === name;
    });
    for (const [place, id] of kept.entries()) numbers.set(id, place + 1);
  }
  return [...merged].map(([id, element]) => ({ ...element, [number]: numbers.get(id) }));
}
