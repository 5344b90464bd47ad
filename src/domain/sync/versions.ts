// Showing the versions of an issue, and settling it for one of them.
import { isRecord } from "@/domain/core/is-record";
import { ownMember } from "./canonical-json";
import { BOOKKEEPING_MEMBERS, isJsonFile, sameSyncContent } from "./content";
import type { SyncItem } from "./item";
import { ITEM_CONFLICT, mergeSyncItems } from "./merge/item";
import { entityIdOf } from "./merge/value";
import type { SyncIssue } from "./metadata";

/**
 * Keeps the changes of every side that don't collide, and takes `preferred` where they do. It may
 * not be a valid item, since a novel's index and its files are merged one by one.
 */
export function resolveSyncVersion(issue: SyncIssue, preferred: SyncItem | null): SyncItem | null {
  const { base, local, versions, paths } = issue;
  if (!base || !local || !preferred || paths.includes(ITEM_CONFLICT)) return preferred;
  const keepsLocal = sameSyncContent(preferred, local);
  return versions.reduce<SyncItem | null>((merged, { item }) => {
    // The chosen side may have changed a text whose entry the other has deleted: both come back.
    const common = item ? withoutDeleted(base, keepsLocal ? item : local) : base;
    return mergeSyncItems(common, merged, item, { preferred }).item;
  }, local);
}

/** The base as if it had never held what `other` has deleted, so that a merge keeps that. */
function withoutDeleted(base: SyncItem, other: SyncItem): SyncItem {
  const files: Record<string, string> = {};
  for (const [path, text] of Object.entries(base.files)) {
    const otherText = ownMember(other.files, path);
    if (otherText === undefined) continue;
    files[path] =
      isJsonFile(path) && otherText !== text
        ? JSON.stringify(commonPart(JSON.parse(text), JSON.parse(otherText)))
        : text;
  }
  return { ...base, files };
}

/** The value without the members and the list elements that the other lacks. */
function commonPart(value: unknown, other: unknown): unknown {
  if (Array.isArray(value) && Array.isArray(other)) {
    const others = new Map(other.map((element) => [entityIdOf(element), element]));
    return value.flatMap((element) => {
      const id = entityIdOf(element);
      if (id === undefined) return [element];
      return others.has(id) ? [commonPart(element, others.get(id))] : [];
    });
  }
  if (!isRecord(value) || !isRecord(other)) return value;
  const common = Object.entries(value).filter(
    ([name]) => Object.hasOwn(other, name) && !BOOKKEEPING_MEMBERS.has(name),
  );
  return Object.fromEntries(
    common.map(([name, member]) => [name, commonPart(member, ownMember(other, name))]),
  );
}
