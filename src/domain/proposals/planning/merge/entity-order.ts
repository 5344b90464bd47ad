import { grouped } from "@/domain/core/lists/grouped";
import { sameEntries } from "@/domain/core/lists/in-order";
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

/** What a proposal does to the order of one group, in terms of keys. */
export interface OrderChange {
  readonly move: Move | undefined;
  readonly arrivals: readonly Arrival[];
}

/** The stretch of a group that a proposal rearranges. */
interface Move {
  readonly from: readonly unknown[];
  readonly to: readonly unknown[];
  /** How many places it covers. A novel's sparse snapshot may leave out those that stay. */
  readonly span: number;
}

/** Consecutive entities that a proposal adds to a group. */
interface Arrival {
  readonly keys: unknown[];
  /** The number of the first. */
  readonly order: number;
  /** The entities right before them, as far as the snapshot has them; the nearest comes last. */
  readonly predecessors: readonly unknown[];
  /** Undefined when they are appended. */
  successor: unknown;
}

/**
 * Order numbers can't be merged: an insert or a delete renumbers entities without meaning to move
 * them, and the author may have shifted them all since. So the result gets the base's numbers back,
 * and what the proposal moves or adds is described by its neighbours, for each group.
 */
export function separateOrderChanges(
  base: Entities,
  result: Entities,
  rule: OrderRule,
): { readonly result: Entities; readonly changes: ReadonlyMap<unknown, OrderChange> } {
  const unshifted = new Map(result);
  const changes = new Map<unknown, OrderChange>();
  for (const [group, members] of grouped([...result], ([, entity]) => groupOf(entity, rule))) {
    const orders = new Map<unknown, number>();
    const baseOrders = new Map<unknown, number>();
    const sorted = members.toSorted(([, a], [, b]) => orderOf(a, rule) - orderOf(b, rule));
    for (const [key, entity] of sorted) {
      orders.set(key, orderOf(entity, rule));
      const before = base.get(key);
      if (!before || groupOf(before, rule) !== group) continue;
      baseOrders.set(key, orderOf(before, rule));
      unshifted.set(key, withValues(entity, { [rule.order]: before[rule.order] }));
    }
    changes.set(group, { move: moveOf(baseOrders), arrivals: arrivalsOf(orders, baseOrders) });
  }
  return { result: unshifted, changes };
}

/** `baseOrders` lists the entities in the order of the result. */
function moveOf(baseOrders: ReadonlyMap<unknown, number>): Move | undefined {
  const baseOrder = (key: unknown) => baseOrders.get(key) ?? 0;
  const wanted = [...baseOrders.keys()];
  const former = wanted.toSorted((a, b) => baseOrder(a) - baseOrder(b));
  const isMoved = (key: unknown, place: number) => key !== former[place];
  const [first, last] = [wanted.findIndex(isMoved), wanted.findLastIndex(isMoved)];
  if (first < 0) return undefined;
  return {
    from: former.slice(first, last + 1),
    to: wanted.slice(first, last + 1),
    span: baseOrder(former[last]) - baseOrder(former[first]) + 1,
  };
}

function arrivalsOf(
  orders: ReadonlyMap<unknown, number>,
  baseOrders: ReadonlyMap<unknown, number>,
): readonly Arrival[] {
  const arrivals: Arrival[] = [];
  let predecessors: unknown[] = [];
  let arrival: Arrival | undefined;
  let previousOrder = 0;
  for (const [key, order] of orders) {
    if (order !== previousOrder + 1) [predecessors, arrival] = [[], undefined];
    if (baseOrders.has(key)) {
      if (arrival) arrival.successor = key;
      arrival = undefined;
    } else if (arrival) {
      arrival.keys.push(key);
    } else {
      arrival = { keys: [key], order, predecessors: [...predecessors], successor: undefined };
      arrivals.push(arrival);
    }
    predecessors.push(key);
    previousOrder = order;
  }
  return arrivals;
}

/**
 * Carries out the changes and numbers every group from 1; the list itself keeps its sequence.
 * Undefined when a stretch that the proposal rearranges is no longer as the proposal found it.
 */
export function orderEntities(
  entities: readonly Entity[],
  keyField: string,
  rule: OrderRule,
  changes: ReadonlyMap<unknown, OrderChange>,
): readonly Entity[] | undefined {
  const numbers = new Map<unknown, number>();
  for (const [group, members] of grouped(entities, (entity) => groupOf(entity, rule))) {
    const { move, arrivals = [] } = changes.get(group) ?? {};
    const arriving = new Set(arrivals.flatMap(({ keys }) => keys));
    const staying = members
      .toSorted((a, b) => orderOf(a, rule) - orderOf(b, rule))
      .map((entity) => entity[keyField])
      .filter((key) => !arriving.has(key));
    const moved = move ? withMove(staying, move) : staying;
    if (!moved) return undefined;
    arrivals.reduce(withArrival, moved).forEach((key, position) => {
      numbers.set(key, position + 1);
    });
  }
  return changeEach(entities, (entity) => {
    const number = numbers.get(entity[keyField]);
    return entity[rule.order] === number ? entity : { ...entity, [rule.order]: number };
  });
}

function withMove(keys: readonly unknown[], { from, to, span }: Move) {
  const moving = new Set(from);
  const isMoving = (key: unknown) => moving.has(key);
  const found = keys.filter(isMoving);
  if (sameEntries(found, to)) return keys;
  const covered = keys.findLastIndex(isMoving) - keys.findIndex(isMoving) + 1;
  if (!sameEntries(found, from) || covered > span) return undefined;
  let next = 0;
  return keys.map((key) => (isMoving(key) ? to[next++] : key));
}

function withArrival(keys: readonly unknown[], arrival: Arrival): readonly unknown[] {
  const position = positionAmong(keys, arrival);
  return keys.slice(0, position).concat(arrival.keys, keys.slice(position));
}

/** A predecessor may have been deleted since, or wait in an earlier proposal of the same run. */
function positionAmong(keys: readonly unknown[], { order, predecessors, successor }: Arrival) {
  const present = new Set(keys);
  const left = predecessors.filter((key) => present.has(key));
  const byNumber = order - 1 - (predecessors.length - left.length);
  if (successor === undefined) {
    // Behind all that the proposal knew, and so before what its run appended afterwards.
    const known = new Set(left);
    return Math.max(keys.findLastIndex((key) => known.has(key)) + 1, byNumber);
  }
  if (left.length > 0) return keys.indexOf(left.at(-1)) + 1;
  return byNumber > 0 && present.has(successor) ? keys.indexOf(successor) : byNumber;
}

export function orderOf(entity: Entity, rule: OrderRule): number {
  return Number(entity[rule.order]);
}

export function groupOf(entity: Entity, rule: OrderRule): unknown {
  return rule.group && entity[rule.group];
}
