/*
 * Turns one sync status into the lists and Chinese sentences that the sync UI shows.
 * `syncPresentation` keeps the included items, splits them by the side that changed, and derives
 * the adoptable keys, notes, title and receipt from those lists. The lists come first because the
 * notes and the title read them. Nothing is stored: each call works only from the status it is
 * given.
 */
import { grouped } from "@/domain/core/lists/grouped";
import { isWorkKey } from "@/domain/sync/item";
import { asksForSide, type SyncIssue } from "@/domain/sync/metadata";
import type { SyncStatus } from "@/domain/sync/status";
import { quotedTitle } from "@/ui/kit/quoted-title";

type StatusItems = SyncStatus["items"];

/**
 * No item is in two of the three item lists, but an item in one of them may also have an entry in
 * `problems`; `obstacles` relies on that overlap.
 */
export interface SyncChanges {
  readonly uploads: StatusItems;
  readonly downloads: StatusItems;
  /** Changed on both sides, and in neither list above. */
  readonly both: StatusItems;
  readonly problems: readonly SyncIssue[];
}

export interface SyncPresentation extends SyncChanges {
  /** What "adopt all" settles: no side helps against a full storage or a library that is gone. */
  readonly adoptionKeys: readonly string[];
  /** What else "adopt all" does on each side. */
  readonly deletions: readonly string[];
  /** Why the other problems are still there, and what to do next. */
  readonly obstacles: readonly string[];
  readonly title: string;
  /** Whether the other devices have this one's latest commit. */
  readonly receipt: string;
}

export function syncPresentation(status: SyncStatus): SyncPresentation {
  const included = status.items.filter((item) => item.included);
  // An item with neither flag set lands in no list. A "first-sync" issue is left out of
  // `problems`, so it never adds to the count in the title; `firstSyncIssue` finds it instead.
  const changes = {
    uploads: included.filter(({ dirty, remoteDirty }) => dirty && !remoteDirty),
    downloads: included.filter(({ dirty, remoteDirty }) => !dirty && remoteDirty),
    both: included.filter(({ dirty, remoteDirty }) => dirty && remoteDirty),
    problems: status.issues.filter(({ reason }) => reason !== "first-sync"),
  };
  // Without a config this is an empty set, so nothing is held back.
  const excluded = new Set(status.config?.excludedKeys);
  const questions = changes.problems.filter(asksForSide);
  // The set merges a key that is both changed on two sides and named by an issue. With `both` = a,
  // b, questions about b, c, and c excluded, the adoptable keys are a, b.
  const unsettled = new Set([...changes.both, ...questions].map(({ key }) => key));
  const adoptionKeys = [...unsettled].filter((key) => !excluded.has(key));
  return {
    ...changes,
    adoptionKeys,
    deletions: deletions(included.filter(({ key }) => adoptionKeys.includes(key))),
    obstacles: obstacles(changes),
    title: headline(status, changes),
    receipt: receipt(status),
  };
}

export function syncsConversations({ conversations }: SyncStatus): boolean {
  return Boolean(conversations?.enabledKeys.length);
}

export function firstSyncIssue(status: SyncStatus): SyncIssue | undefined {
  return status.issues.find(({ reason }) => reason === "first-sync");
}

export function otherDevices(status: SyncStatus): SyncStatus["devices"] {
  return status.devices.filter(({ id }) => id !== status.deviceId);
}

/**
 * The first match wins, so the order is the priority: with 2 problems and 5 uploads the title
 * speaks only of the 2 problems. The "synced" texts are reached only when all four lists are empty
 * and a check has taken place.
 */
function headline(status: SyncStatus, { uploads, downloads, both, problems }: SyncChanges): string {
  if (!status.firstSyncConfirmed) return "首次同步：对齐所选内容";
  if (status.progress.phase === "failed") return "操作未完成，暂不能确认最新状态";
  if (problems.length > 0) return `${problems.length} 项同步未完成`;
  if (both.length > 0) return `${both.length} 项两端都有修改`;
  if (uploads.length > 0) return `${uploads.length} 项本机修改待上传`;
  if (downloads.length > 0) return `${downloads.length} 项远端更新待下载`;
  if (!status.lastCheckedAt) return "本机无待上传修改，尚未检查远端";
  // New messages don't count as changes, so there may be some to move.
  return syncsConversations(status)
    ? "作品与资料已同步；新对话在上传或下载时一并同步"
    : "本机与远端已同步";
}

/**
 * `deletedOn` names the side where the item is already gone. Adopting the remote side carries a
 * remote deletion over to this device, and adopting the local side does the reverse.
 */
function deletions(items: StatusItems): readonly string[] {
  const namesOf = (side: "local" | "remote") => {
    const titles = items.flatMap(({ title, deletedOn }) =>
      deletedOn === side ? quotedTitle(title) : [],
    );
    // The number is the total, not the remainder: five titles give the first three and "等 5 项",
    // while three are listed in full.
    return titles.length > 3
      ? `${titles.slice(0, 3).join("")}等 ${titles.length} 项`
      : titles.join("");
  };
  const hasWork = items.some(({ key, deletedOn }) => deletedOn === "remote" && isWorkKey(key));
  const chats = hasWork ? "，但不含本机的对话" : "";
  const [here, there] = [namesOf("remote"), namesOf("local")];
  return [
    here && `全部采用远端会删除${here}，可在“历史与恢复”中找回${chats}。`,
    there && `全部采用本地会在其他设备上删除${there}。`,
  ].filter((note) => note !== "");
}

/**
 * Issues with the same message share one line, which names the first title and the total: three
 * alike read as that title with "等 3 项". The closing note is added once, however many stuck items
 * also wait for upload.
 */
function obstacles({ uploads, problems }: SyncChanges): readonly string[] {
  const stuck = problems.filter((issue) => !asksForSide(issue));
  const causes = [...grouped(stuck, ({ message }) => message)].map(
    ([message, [first, ...more]]) => {
      const others = more.length > 0 ? `等 ${more.length + 1} 项` : "";
      return `${quotedTitle(first?.title ?? "")}${others}：${message}`;
    },
  );
  const waiting = new Set(uploads.map(({ key }) => key));
  const isSavedHere = stuck.some(({ key }) => waiting.has(key));
  return isSavedHere ? [...causes, SAVED_HERE] : causes;
}

const SAVED_HERE = "文字已保存在本机；处理后再点“上传本机修改”。";

function receipt(status: SyncStatus): string {
  const others = otherDevices(status);
  if (others.length === 0) return "尚未发现另一台设备的同步记录";
  const behind = others.filter(({ receivedCurrent }) => !receivedCurrent);
  if (behind.length === 0) return "另一端已确认取回本机最新提交";
  return `${behind.map(({ name }) => name).join("、")}尚未确认取回本机最新提交`;
}
