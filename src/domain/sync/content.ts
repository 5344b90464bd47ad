import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { syncEqualExcept } from "./canonical-json";
import type { SyncItem } from "./item";

/** JSON members that change with every save, and say nothing about the content. */
export const BOOKKEEPING_MEMBERS: ReadonlySet<string> = new Set([
  "revision",
  "projectRevision",
  "updatedAt",
]);

/** Whether two items are equal apart from the bookkeeping in their JSON files. */
export function sameSyncContent(a: SyncItem | null, b: SyncItem | null): boolean {
  if (a === b) return true;
  if (a === null || b === null) return false;
  const known = comparisonsOf(a).get(b) ?? comparisonsOf(b).get(a);
  if (known !== undefined) return known;
  const same = a.kind === b.kind && a.id === b.id && a.title === b.title && sameFiles(a, b);
  comparisonsOf(a).set(b, same);
  return same;
}

/** A run compares the same two items many times, and may have to parse a novel's index for it. */
const comparisonsOf = memoizeWeakly((_: SyncItem) => new WeakMap<SyncItem, boolean>());

function sameFiles({ files: a }: SyncItem, { files: b }: SyncItem): boolean {
  const paths = Object.keys(a);
  if (paths.length !== Object.keys(b).length) return false;
  const differing = paths.filter((path) => a[path] !== b[path]);
  // A changed chapter decides the matter before any JSON is parsed.
  return differing.every(isJsonFile) && differing.every((path) => sameJson(a[path], b[path]));
}

/** Whether two versions of one file are equal apart from the bookkeeping in JSON. */
export function sameFileContent(path: string, a: string | undefined, b: string | undefined) {
  return a === b || (isJsonFile(path) && sameJson(a, b));
}

function sameJson(a: string | undefined, b: string | undefined): boolean {
  if (a === undefined || b === undefined) return false;
  try {
    return syncEqualExcept(BOOKKEEPING_MEMBERS, JSON.parse(a), JSON.parse(b));
  } catch {
    return false; // a damaged file differs; it must not end the status and the sync of other items
  }
}

export function isJsonFile(path: string): boolean {
  return path.endsWith(".json");
}
