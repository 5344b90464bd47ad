/*
 * Merges a local and a remote version of an item against their common base, first as wholes, then
 * title and files one by one. `mergeSyncItems` settles the cases where one side is unchanged or
 * missing, and hands each path to `mergeFile`, which merges Markdown as text and JSON by value.
 * Collisions are reported by name, or go to the preferred version when options are given. A newly
 * merged novel index then has its ledger renumbered.
 */
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import { canonicalFile } from "@/domain/sync/canonical-json";
import { isJsonFile, sameSyncContent } from "@/domain/sync/content";
import type { SyncItem } from "@/domain/sync/item";
import { withOneLedger } from "./ledger";
import { adoptSyncText, mergeSyncText } from "./text";
import { CONFLICT, mergeValues } from "./value";

/** The names of conflicts that aren't those of one file. */
export const TITLE_CONFLICT = "作品名称";
export const ITEM_CONFLICT = "作品";

/**
 * Passing options with a null `preferred` is not the same as passing none: it settles a collision
 * over the whole item as a deletion.
 */
export interface SyncMergeOptions {
  /** Decides every conflict. */
  readonly preferred: SyncItem | null;
}

export interface SyncMergeResult {
  /** Not to be used when there are conflicts: it lacks their files. */
  readonly item: SyncItem | null;
  readonly conflicts: readonly string[];
}

/** Merges two versions of an item against their common ancestor. Null is a deleted item. */
export function mergeSyncItems(
  base: SyncItem | null,
  local: SyncItem | null,
  remote: SyncItem | null,
  options?: SyncMergeOptions,
): SyncMergeResult {
  // When both sides have the same content, local is returned, so this device's bookkeeping stays.
  if (sameSyncContent(local, remote) || sameSyncContent(base, remote)) {
    return { item: local, conflicts: [] };
  }
  if (sameSyncContent(base, local)) return { item: remote, conflicts: [] };
  // Both sides differ from the base and from each other by now. A null therefore means two
  // unrelated versions, or a deletion against a change, and neither can be merged by file.
  if (base === null || local === null || remote === null) {
    return options
      ? { item: options.preferred, conflicts: [] }
      : { item: local, conflicts: [ITEM_CONFLICT] };
  }

  const chosenTitle = options ? options.preferred?.title : CONFLICT;
  const title = mergeValues(base.title, local.title, remote.title, chosenTitle);
  const conflicts = title === CONFLICT ? [TITLE_CONFLICT] : [];
  const files: Record<string, string> = {};
  for (const path of new Set([base, local, remote].flatMap((item) => Object.keys(item.files)))) {
    // The own-property check matters for a path such as `toString`, which would otherwise read an
    // inherited function as the file's text.
    const of = (item: SyncItem | null | undefined) =>
      item && Object.hasOwn(item.files, path) ? item.files[path] : undefined;
    const preferred = of(options?.preferred);
    const merged = mergeFile(path, of(base), of(local), of(remote), preferred);
    // What `mergeFile` can't settle takes the preferred text. If the preferred version lacks the
    // file, the text is undefined and the file is left out.
    const text = merged === CONFLICT && options ? preferred : merged;
    if (text === CONFLICT) conflicts.push(path);
    else if (text !== undefined) files[path] = text;
  }
  const index = files[LONG_WORKSPACE_INDEX_PATH];
  // An index equal to one side's keeps that side's numbering. Only a mixed one can repeat a
  // number: commits 1, 2, 2 become 1, 2, 3, and the record files are rewritten to match.
  const hasMergedIndex =
    index !== undefined &&
    [base, local, remote].every((side) => side.files[LONG_WORKSPACE_INDEX_PATH] !== index);
  const item = {
    ...local,
    title: typeof title === "string" ? title : local.title,
    files: hasMergedIndex ? withOneLedger(files) : files,
  };
  return { item, conflicts };
}

/** Undefined where the file is missing. */
type FileText = string | undefined;

function mergeFile(
  path: string,
  base: FileText,
  local: FileText,
  remote: FileText,
  preferred: FileText,
): FileText | typeof CONFLICT {
  // Undefined takes part in these comparisons, so a deletion on one side passes through when the
  // other left the file alone.
  if (local === remote || base === remote) return local;
  if (base === local) return remote;
  // What remains here is an edit against a deletion, or two different new files.
  if (base === undefined || local === undefined || remote === undefined) return CONFLICT;
  if (path.endsWith(".md")) {
    const merged = mergeSyncText(base, local, remote);
    if (merged !== null || preferred === undefined) return merged ?? CONFLICT;
    // The chosen side is recognised by its text, and counts as local when it isn't remote's.
    const [chosen, other] = preferred === remote ? [remote, local] : [local, remote];
    return adoptSyncText(base, chosen, other) ?? CONFLICT;
  }
  if (!isJsonFile(path)) return CONFLICT;
  // Without a preferred text, CONFLICT is passed as the choice, so a collision inside the JSON
  // comes back as a conflict of the whole file.
  const preferredValue: unknown = preferred ? JSON.parse(preferred) : CONFLICT;
  const value = mergeValues(
    JSON.parse(base),
    JSON.parse(local),
    JSON.parse(remote),
    preferredValue,
  );
  return value === CONFLICT ? CONFLICT : canonicalFile(value);
}
