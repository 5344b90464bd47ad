import { grouped } from "@/domain/core/lists/grouped";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { FragmentContext } from "@/domain/proposals/batches/fragment-context";
import { type Entity, groupOf, ORDER_RULES, type OrderRule, orderOf } from "./entity-order";

type Listed = Entity & { readonly id: string };

/**
 * The unchanged neighbours that a novel's sparse snapshots need for a change of order to be merged:
 * those between rearranged entities, and those before a new one. Each of the run's `pendingCount`
 * undecided proposals may have added a predecessor that is still missing when this one is accepted.
 */
export function longOrderContext(
  base: LongWorkspaceIndex,
  result: LongWorkspaceIndex,
  pendingCount: number,
): FragmentContext {
  const context = new Map<string, ReadonlySet<string>>();
  const baseLists = listsByPath(base);
  for (const [path, after] of listsByPath(result)) {
    const before = baseLists.get(path) ?? [];
    const rule = ORDER_RULES.get(path.replace("plot.", ""));
    if (!rule || before === after) continue;
    context.set(path, new Set(neighbourIds(before, after, rule, pendingCount + 1)));
  }
  return context;
}

/** Items and beats need none: their category or thread is carried whole. */
function listsByPath({ characters, plot }: LongWorkspaceIndex) {
  return new Map<string, readonly Listed[]>([
    ["characters", characters],
    ...Object.entries(plot).map(([field, list]) => [`plot.${field}`, list] as const),
  ]);
}

function neighbourIds(
  before: readonly Listed[],
  after: readonly Listed[],
  rule: OrderRule,
  predecessorCount: number,
): readonly string[] {
  const former = new Map(before.map((entity) => [entity.id, entity]));
  return [...grouped(after, (entity) => groupOf(entity, rule))].flatMap(([group, members]) => {
    let [first, last] = [Number.POSITIVE_INFINITY, 0];
    for (const entity of members) {
      const [order, was] = [orderOf(entity, rule), former.get(entity.id)];
      const isNew = !was || groupOf(was, rule) !== group;
      if (!isNew && orderOf(was, rule) === order) continue;
      first = Math.min(first, isNew ? order - predecessorCount : order);
      last = Math.max(last, order);
    }
    return members
      .filter((entity) => orderOf(entity, rule) >= first && orderOf(entity, rule) <= last)
      .map(({ id }) => id);
  });
}
