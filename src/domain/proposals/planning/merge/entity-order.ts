import { grouped } from "@/domain/core/grouped";
import { changeEach, withValues } from "@/domain/novels/changes/kept-parts";

export type Entity = Readonly<Record<string, unknown>>;
/** The entities of one list by their keys, in the sequence of the list. */
export type Entities = ReadonlyMap<unknown, Entity>;

/** The field that numbers the entities of a list, from 1 within each group. */
export interface OrderRule {
  readonly order: string;
  readonly group?: string;
}

/** By the name of the field that holds the list. */
export const ORDER_RULES: ReadonlyMap<string, OrderRule> = new Map([
  ["worldbuilding", { order: "order" }],
  ["items", { order: "order" }],
  ["characterTypes", { order: "order" }],
  ["characters", { order: "order", group: "group" }],
  ["volumes", { order: "order" }],
  ["arcs", { order: "order", group: "volumeId" }],
  ["storyPlots", { order: "order", group: "arcId" }],
  ["chapterCards", { order: "narrativeOrder", group: "volumeId" }],
  ["storyEvents", { order: "storyOrder" }],
  ["narrativePlacements", { order: "orderInChapter", group: "chapterCardId" }],
  ["beats", { order: "order" }],
  ["plotStages", { order: "order" }],
  ["sections", { order: "order" }],
]);

/** An entity that a proposal adds to a group, and the keys of its neighbours in the proposal. */
export interface Arrival {
  readonly key: unknown;
  readonly order: number;
  readonly predecessor: unknown;
  readonly successor: unknown;
}

/**
 * An insert or a delete renumbers the entities behind it without meaning to move them. Merging those
 * numbers would undo a reordering that the author has made since, so they are taken back here, and
 * what the proposal adds is placed by its neighbours instead.
 *
 * A proposal that does move entities keeps its numbers.
 */
export function withoutShiftedNumbers(
  base: Entities,
  result: Entities,
  rule: OrderRule,
): { readonly result: Entities; readonly arrivals: readonly Arrival[] } {
  const unshifted = new Map(result);
  const arrivals: Arrival[] = [];
  for (const [group, members] of grouped([...result], ([, entity]) => groupOf(entity, rule))) {
    const sorted = members.toSorted(([, a], [, b]) => orderOf(a, rule) - orderOf(b, rule));
    const keyByOrder = new Map(sorted.map(([key, entity]) => [orderOf(entity, rule), key]));
    const added: Arrival[] = [];
    let lastBaseOrder = 0;
    let hasShifted = false;
    for (const [key, entity] of sorted) {
      const before = base.get(key);
      const order = orderOf(entity, rule);
      if (!before || groupOf(before, rule) !== group) {
        const [predecessor, successor] = [keyByOrder.get(order - 1), keyByOrder.get(order + 1)];
        added.push({ key, order, predecessor, successor });
        continue;
      }
      const baseOrder = orderOf(before, rule);
      if (!(baseOrder > lastBaseOrder)) return { result, arrivals: [] };
      lastBaseOrder = baseOrder;
      hasShifted ||= baseOrder !== order;
      unshifted.set(key, withValues(entity, { [rule.order]: baseOrder }));
    }
    // Without a shift they were appended, and their own numbers keep them at the end.
    if (hasShifted) arrivals.push(...added);
  }
  return { result: unshifted, arrivals };
}

/** Numbers every group from 1. The list keeps its sequence, and ties keep theirs. */
export function orderEntities(
  entities: readonly Entity[],
  keyField: string,
  rule: OrderRule,
  arrivals: readonly Arrival[],
): readonly Entity[] {
  if (entities.some((entity) => typeof entity[rule.order] !== "number")) return entities;
  const numbers = new Map<unknown, number>();
  for (const members of grouped(entities, (entity) => groupOf(entity, rule)).values()) {
    const keys = members
      .toSorted((a, b) => orderOf(a, rule) - orderOf(b, rule))
      .map((entity) => entity[keyField]);
    placeArrivals(keys, arrivals).forEach((key, position) => {
      numbers.set(key, position + 1);
    });
  }
  return changeEach(entities, (entity) => {
    const number = numbers.get(entity[keyField]);
    return entity[rule.order] === number ? entity : { ...entity, [rule.order]: number };
  });
}

function placeArrivals(keys: readonly unknown[], arrivals: readonly Arrival[]): readonly unknown[] {
  if (arrivals.length === 0) return keys;
  const inGroup = new Set(keys);
  const arriving = new Set(arrivals.map(({ key }) => key));
  const placed = keys.filter((key) => !arriving.has(key));
  for (const arrival of arrivals) {
    if (inGroup.has(arrival.key)) placed.splice(positionAmong(placed, arrival), 0, arrival.key);
  }
  return placed;
}

/** A neighbour may have been deleted since, or be left out of a novel's sparse snapshot. */
function positionAmong(keys: readonly unknown[], { order, predecessor, successor }: Arrival) {
  if (order === 1) return 0;
  if (keys.includes(predecessor)) return keys.indexOf(predecessor) + 1;
  return keys.includes(successor) ? keys.indexOf(successor) : order - 1;
}

function orderOf(entity: Entity, rule: OrderRule): number {
  return Number(entity[rule.order]);
}

function groupOf(entity: Entity, rule: OrderRule): unknown {
  return rule.group && entity[rule.group];
}
