import { QuillmereError } from "@/domain/core/app-error";
import { isRecord } from "@/domain/core/is-record";
import {
  type Entities,
  type Entity,
  ORDER_RULES,
  type OrderRule,
  orderEntities,
  separateOrderChanges,
} from "./entity-order";
import { equal, equalBusinessValue } from "./equality";

/** Something that a proposal touches has changed since it was planned. */
export class ProposalTargetChangedError extends QuillmereError {
  override readonly name = "ProposalTargetChangedError";

  constructor(message = "提案涉及的对象或关联影响已改变，请重新生成提案后审阅。") {
    super("busy", message);
  }
}

/**
 * A three-way merge: carries the change from `base` to `result` over to `current`, and keeps all
 * else of `current`, by identity. The snapshots are whole book manifests or sparse fragments of a
 * novel's index. The outcome is unchecked: callers parse it with the schema of their structure.
 */
export function applyProposalSnapshotChanges(
  base: unknown,
  result: unknown,
  current: unknown,
  timestamp: string,
): unknown {
  return equal(base, result) ? current : patchValue({ base, result, current }, timestamp, "");
}

interface Versions<T> {
  readonly base: T;
  readonly result: T;
  readonly current: T;
}

/** Merges a value that the proposal has changed. */
function patchValue(
  { base, result, current }: Versions<unknown>,
  timestamp: string,
  field: string,
): unknown {
  if (Array.isArray(base) && Array.isArray(result) && Array.isArray(current)) {
    return patchList({ base, result, current }, timestamp, field);
  }
  if (isRecord(base) && isRecord(result)) {
    if (isRecord(current)) return patchObject({ base, result, current }, timestamp);
    throw new ProposalTargetChangedError("提案目标已不存在或已改变类型，请重新选择目标。");
  }
  if (base === undefined || base === null) {
    if (current !== base && !equal(current, result)) throw new ProposalTargetChangedError();
  } else if (typeof base === "object") {
    assertReviewedRemoval(base, current);
  }
  return result;
}

function patchObject({ base, result, current }: Versions<Entity>, timestamp: string): Entity {
  const merged = { ...current };
  for (const key of Object.keys({ ...base, ...result })) {
    if (key === "revision" || equal(base[key], result[key])) continue;
    if (key === "updatedAt") {
      merged[key] = timestamp;
    } else if (key in result) {
      const versions = { base: base[key], result: result[key], current: current[key] };
      merged[key] = patchValue(versions, timestamp, key);
    } else {
      assertReviewedRemoval(base[key], current[key]);
      delete merged[key];
    }
  }
  return merged;
}

/** A proposal may only take away what the author saw when they reviewed it. */
function assertReviewedRemoval(base: unknown, current: unknown): void {
  if (current !== undefined && !equalBusinessValue(base, current)) {
    throw new ProposalTargetChangedError();
  }
}

const ENTITY_KEYS = ["id", "chapterCardId", "characterId"];

function patchList(
  lists: Versions<readonly unknown[]>,
  timestamp: string,
  field: string,
): readonly unknown[] {
  const keyField = ENTITY_KEYS.find((key) =>
    [lists.base, lists.result, lists.current].every((list) =>
      list.every((item) => isRecord(item) && typeof item[key] === "string"),
    ),
  );
  if (keyField === undefined) {
    if (equal(lists.current, lists.base) || equal(lists.current, lists.result)) return lists.result;
    throw new ProposalTargetChangedError();
  }

  const base = byKey(lists.base, keyField);
  const result = byKey(lists.result, keyField);
  const current = byKey(lists.current, keyField);
  const rule = ORDER_RULES.get(field);
  if (!rule || ![result, current].every((entities) => areNumbered(entities, rule))) {
    return patchEntities({ base, result, current }, timestamp);
  }
  const { result: unshifted, changes } = separateOrderChanges(base, result, rule);
  const merged = patchEntities({ base, result: unshifted, current }, timestamp, rule);
  const ordered = orderEntities(merged, keyField, rule, changes);
  if (!ordered) throw new ProposalTargetChangedError();
  return ordered;
}

function areNumbered(entities: Entities, rule: OrderRule): boolean {
  return [...entities.values()].every((entity) => typeof entity[rule.order] === "number");
}

function byKey(list: readonly unknown[], keyField: string): Entities {
  const entities = new Map<unknown, Entity>();
  for (const item of list) if (isRecord(item)) entities.set(item[keyField], item);
  if (entities.size !== list.length) throw new ProposalTargetChangedError();
  return entities;
}

function patchEntities(
  versions: Versions<Entities>,
  timestamp: string,
  rule?: OrderRule,
): readonly Entity[] {
  const { base, result, current } = versions;
  // An entity to delete is still the one that was reviewed when only its number has changed.
  const unnumbered = (entity: Entity) => (rule ? { ...entity, [rule.order]: 0 } : entity);
  const kept = new Map<unknown, Entity>();
  for (const [key, entity] of current) {
    const [before, after] = [base.get(key), result.get(key)];
    if (!before || equal(before, after)) kept.set(key, entity);
    else if (!after) assertReviewedRemoval(unnumbered(before), unnumbered(entity));
    else kept.set(key, patchObject({ base: before, result: after, current: entity }, timestamp));
  }

  const { atFront, behind } = createdEntities(versions);
  const merged = [...atFront];
  for (const [key, entity] of kept) {
    merged.push(entity);
    for (const created of behind.get(key) ?? []) merged.push(created);
  }
  return merged;
}

/** Each follows the entity before it in the result, or leads the list when there is none left. */
function createdEntities({ base, result, current }: Versions<Entities>) {
  const behind = new Map<unknown, Entity[]>();
  let run: Entity[] = [];
  const runsAtFront = [run];
  for (const [key, entity] of result) {
    if (!base.has(key)) {
      if (current.has(key)) {
        throw new ProposalTargetChangedError("提案要创建的对象已经存在，请重新生成提案。");
      }
      run.push(entity);
      continue;
    }
    run = [];
    if (current.has(key)) behind.set(key, run);
    else if (equal(base.get(key), entity)) runsAtFront.unshift(run);
    else throw new ProposalTargetChangedError("提案目标已被删除，请重新选择目标。");
  }
  return { atFront: runsAtFront.flat(), behind };
}
