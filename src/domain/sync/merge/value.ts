import { isRecord } from "@/domain/core/is-record";
import { ownMember, syncEqual } from "@/domain/sync/canonical-json";
import { BOOKKEEPING_MEMBERS } from "@/domain/sync/content";
import { type JsonObject, numberedAgain, numberingOf, withoutNumber } from "./numbered-lists";
import { mergedOrder } from "./order";

/** The outcome of a merge whose sides disagree. It is neither a JSON value nor absence. */
export const CONFLICT = Symbol("conflict");

/**
 * Merges JSON values three ways; `undefined` is an absent one. Where the sides disagree, the
 * preferred value is taken, also when that is an absent one. It is `CONFLICT` while nobody has
 * chosen, and so is the result then. `name` is that of the member that holds the value.
 */
export function mergeValues(
  base: unknown,
  local: unknown,
  remote: unknown,
  preferred: unknown,
  name = "",
): unknown {
  if (syncEqual(local, remote) || syncEqual(base, remote)) return local;
  if (syncEqual(base, local)) return remote;
  const merged = mergeParts([base, local, remote], preferred, name);
  return merged === CONFLICT ? preferred : merged;
}

function mergeParts(sides: readonly unknown[], preferred: unknown, name: string): unknown {
  const [base, local, remote] = sides;
  if (isRecord(base) && isRecord(local) && isRecord(remote)) {
    return mergeObjects(base, local, remote, isRecord(preferred) ? preferred : undefined);
  }
  const [baseList, localList, remoteList] = sides.map(entitiesOf);
  if (!baseList || !localList || !remoteList) return CONFLICT;
  const lists = { base: baseList, local: localList, remote: remoteList };
  return mergeEntities(lists, entitiesOf(preferred), name);
}

/** How far a novel's ledger reaches is worked out again from the merged one. */
const KEPT_MEMBERS = new Set([...BOOKKEEPING_MEMBERS, "committedThroughChapterId"]);

function mergeObjects(
  base: JsonObject,
  local: JsonObject,
  remote: JsonObject,
  preferred: JsonObject | undefined,
): unknown {
  const members: [string, unknown][] = [];
  for (const name of new Set([base, local, remote].flatMap((side) => Object.keys(side)))) {
    const of = (side: JsonObject) => ownMember(side, name);
    const value = KEPT_MEMBERS.has(name)
      ? of(local)
      : mergeValues(of(base), of(local), of(remote), preferred ? of(preferred) : CONFLICT, name);
    if (value === CONFLICT) return CONFLICT;
    if (value !== undefined) members.push([name, value]);
  }
  return Object.fromEntries(members);
}

/** The objects of a list by their ids, in order. */
type Entities = ReadonlyMap<string, JsonObject>;

/** A novel's lists of files name the chapter or the character in place of an id. */
const ID_MEMBERS = ["id", "chapterCardId", "characterId"];

/** Undefined for anything but an object of a list that merges by ids. */
export function entityIdOf(element: unknown): string | undefined {
  if (!isRecord(element)) return undefined;
  const id = element[ID_MEMBERS.find((name) => Object.hasOwn(element, name)) ?? ""];
  return typeof id === "string" ? id : undefined;
}

/** Undefined unless the value is a list of objects with distinct ids. */
function entitiesOf(value: unknown): Entities | undefined {
  if (!Array.isArray(value)) return undefined;
  const entities = new Map<string, JsonObject>();
  for (const element of value) {
    const id = entityIdOf(element);
    if (id !== undefined) entities.set(id, element);
  }
  return entities.size === value.length ? entities : undefined;
}

interface Sides {
  readonly base: Entities;
  readonly local: Entities;
  readonly remote: Entities;
}

function mergeEntities(sides: Sides, preferred: Entities | undefined, name: string): unknown {
  const { base, local, remote } = sides;
  const ids = orderOf(sides, preferred);
  if (ids === undefined) return CONFLICT;
  const numbering = numberingOf(name, [...base.values(), ...local.values(), ...remote.values()]);
  const merged = new Map<string, JsonObject>();
  for (const id of ids) {
    const of = (side: Entities) => withoutNumber(side.get(id), numbering);
    const chosen = preferred ? of(preferred) : CONFLICT;
    const element = mergeValues(of(base), of(local), of(remote), chosen);
    if (element === CONFLICT) return CONFLICT;
    if (isRecord(element)) merged.set(id, element);
  }
  if (numbering === undefined) return [...merged.values()];
  return numberedAgain(merged, { ...sides, preferred }, numbering) ?? CONFLICT;
}

/** The ids of all sides in the order of the result. Only a preference decides between two new ones. */
function orderOf({ base, local, remote }: Sides, preferred: Entities | undefined) {
  const [baseIds, localIds, remoteIds] = [[...base.keys()], [...local.keys()], [...remote.keys()]];
  const isAgreed =
    syncEqual(localIds, remoteIds) || syncEqual(localIds, baseIds) || syncEqual(remoteIds, baseIds);
  if (!isAgreed)
    return mergedOrder(baseIds, localIds, remoteIds, preferred && [...preferred.keys()]);
  const isCommon = (id: string) => base.has(id) && local.has(id) && remote.has(id);
  const isKept = syncEqual(remoteIds.filter(isCommon), baseIds.filter(isCommon));
  return new Set([...(isKept ? localIds : remoteIds), ...localIds, ...remoteIds]);
}
