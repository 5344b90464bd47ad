import { isRecord } from "@/domain/core/is-record";
import { ownMember, syncEqual } from "@/domain/sync/canonical-json";
import { BOOKKEEPING_MEMBERS } from "@/domain/sync/content";

/** The outcome of a merge whose sides disagree. It is neither a JSON value nor absence. */
export const CONFLICT = Symbol("conflict");

/**
 * Merges JSON values three ways; `undefined` is an absent one. Where the sides disagree, the
 * preferred value is taken, and without one the result is `CONFLICT`.
 */
export function mergeValues(
  base: unknown,
  local: unknown,
  remote: unknown,
  preferred?: unknown,
): unknown {
  if (syncEqual(local, remote) || syncEqual(base, remote)) return local;
  if (syncEqual(base, local)) return remote;
  if (isRecord(base) && isRecord(local) && isRecord(remote)) {
    return mergeObjects(base, local, remote, isRecord(preferred) ? preferred : {});
  }
  const [baseList, localList, remoteList] = [base, local, remote].map(entitiesOf);
  if (baseList && localList && remoteList) {
    return mergeEntities(baseList, localList, remoteList, entitiesOf(preferred));
  }
  return preferred === undefined ? CONFLICT : preferred;
}

type JsonObject = Readonly<Record<string, unknown>>;

function mergeObjects(
  base: JsonObject,
  local: JsonObject,
  remote: JsonObject,
  preferred: JsonObject,
): unknown {
  const members: [string, unknown][] = [];
  for (const name of new Set([base, local, remote].flatMap((side) => Object.keys(side)))) {
    const of = (side: JsonObject) => ownMember(side, name);
    const value = BOOKKEEPING_MEMBERS.has(name)
      ? of(local)
      : mergeValues(of(base), of(local), of(remote), of(preferred));
    if (value === CONFLICT) return CONFLICT;
    if (value !== undefined) members.push([name, value]);
  }
  return Object.fromEntries(members);
}

/** The objects of a list by their ids, in order. */
type Entities = ReadonlyMap<string, JsonObject>;

/** Undefined unless the value is a list of objects with distinct ids. */
function entitiesOf(value: unknown): Entities | undefined {
  if (!Array.isArray(value)) return undefined;
  const entities = new Map<string, JsonObject>();
  for (const element of value) {
    if (isRecord(element) && typeof element.id === "string") entities.set(element.id, element);
  }
  return entities.size === value.length ? entities : undefined;
}

function mergeEntities(
  base: Entities,
  local: Entities,
  remote: Entities,
  preferred: Entities | undefined,
): unknown {
  const template = orderTemplate(base, local, remote, preferred);
  if (template === undefined) return CONFLICT;
  const elements: unknown[] = [];
  for (const id of new Set([...template.keys(), ...local.keys(), ...remote.keys()])) {
    const element = mergeValues(base.get(id), local.get(id), remote.get(id), preferred?.get(id));
    if (element === CONFLICT) return CONFLICT;
    if (element !== undefined) elements.push(element);
  }
  return elements;
}

/** The list whose order the result follows. Only a preference decides between two new orders. */
function orderTemplate(
  base: Entities,
  local: Entities,
  remote: Entities,
  preferred: Entities | undefined,
): Entities | undefined {
  const [baseIds, localIds, remoteIds] = [[...base.keys()], [...local.keys()], [...remote.keys()]];
  const isAgreed =
    syncEqual(localIds, remoteIds) || syncEqual(localIds, baseIds) || syncEqual(remoteIds, baseIds);
  if (!isAgreed) return preferred;
  const isCommon = (id: string) => base.has(id) && local.has(id) && remote.has(id);
  return syncEqual(remoteIds.filter(isCommon), baseIds.filter(isCommon)) ? local : remote;
}
