import { syncFileTitle } from "@/domain/sync/file-titles";
import { isWorkKey } from "@/domain/sync/item";
import { ITEM_CONFLICT, TITLE_CONFLICT } from "@/domain/sync/merge/item";
import type { SyncIssue } from "@/domain/sync/metadata";
import type { SyncStatus } from "@/domain/sync/status";

/** What the issue is about, by the names that the author knows. Null when that is the whole item. */
export function issueSubject(issue: SyncIssue, items: SyncStatus["items"]): string | null {
  const paths = issue.paths.filter((path) => path !== ITEM_CONFLICT);
  if (paths.length === 0) return null;
  // A work can wait for libraries, also for some that this device lacks.
  const libraries = items.filter(({ key }) => paths.includes(key));
  return libraries.length > 0
    ? `涉及资料库：${libraries.map(({ title }) => title).join("、")}`
    : `涉及文件：${filesText(issue, paths)}`;
}

const DELETED_HERE = "本机已删除此项，采用远端会恢复它；采用本地会同步删除。";

function remoteDeletionNote(key: string): string {
  const note = "远端版本已删除此项，采用远端会同步删除；采用本地会保留并上传。";
  return isWorkKey(key) ? `${note}删除后，“历史与恢复”可找回作品，但不含本机的对话。` : note;
}

/** Tells a deletion that waits for a sync from an edit. */
export function pendingDeletionNote(item: SyncStatus["items"][number]): string | null {
  const { key, dirty, remoteDirty, deletedOn } = item;
  if (deletedOn === undefined) return null;
  if (dirty && remoteDirty) return deletedOn === "local" ? DELETED_HERE : remoteDeletionNote(key);
  return deletedOn === "local" ? "本机已删除此项，上传会同步删除。" : "远端已删除此项。";
}

/** Which button deletes and which one brings back, when one side lacks what the other has. */
export function deletionNote(issue: SyncIssue): string | null {
  const { key, local, base, versions } = issue;
  if (versions.length === 0) return null;
  if (local === null) {
    // Without a base, the item was never here.
    return base ? DELETED_HERE : null;
  }
  if (versions.every(({ item }) => item === null)) return remoteDeletionNote(key);
  const isHere = (path: string) => local.files[path] !== undefined;
  const isThere = (path: string) => versions.some(({ item }) => item?.files[path] !== undefined);
  // Not only those in conflict: a chapter that one side has renamed goes with the structure.
  const known = Object.keys(base?.files ?? {});
  const deletedThere = known.filter((path) => isHere(path) && !isThere(path));
  const deletedHere = known.filter((path) => !isHere(path) && isThere(path));
  const notes = [
    deletedThere.length > 0 &&
      `远端已删除${filesText(issue, deletedThere)}，采用远端会同步删除；采用本地会保留并上传。`,
    deletedHere.length > 0 &&
      `本机已删除${filesText(issue, deletedHere)}，采用远端会恢复；采用本地会同步删除。`,
  ];
  return notes.filter(Boolean).join("\n") || null;
}

/** A deleted novel has tens of thousands, which would freeze the page and bury the buttons. */
const MAX_LISTED_PATHS = 50;

function filesText(issue: SyncIssue, paths: readonly string[]): string {
  const titles = paths
    .slice(0, MAX_LISTED_PATHS)
    .map((path) => (path === TITLE_CONFLICT ? titleText(issue) : syncFileTitle(issue, path)));
  const listed = [...new Set(titles)].join("、");
  if (paths.length <= MAX_LISTED_PATHS) return listed;
  return `${listed} 等 ${paths.length.toLocaleString()} 个文件`;
}

/** The card is headed by this device's name for the work. */
function titleText({ versions }: SyncIssue): string {
  const titles = new Set(versions.flatMap(({ item }) => item?.title ?? []));
  return titles.size > 0
    ? `${TITLE_CONFLICT}（远端为“${[...titles].join("”“")}”）`
    : TITLE_CONFLICT;
}
