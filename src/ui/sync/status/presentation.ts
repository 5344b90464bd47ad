import type { SyncIssue } from "@/domain/sync/metadata";
import type { SyncStatus } from "@/domain/sync/status";

type StatusItems = SyncStatus["items"];

export interface SyncChanges {
  readonly uploads: StatusItems;
  readonly downloads: StatusItems;
  /** Changed on both sides, and in neither list above. */
  readonly both: StatusItems;
  readonly problems: readonly SyncIssue[];
}

export interface SyncPresentation extends SyncChanges {
  /** What "adopt all" settles. */
  readonly adoptionKeys: readonly string[];
  readonly title: string;
  /** Whether the other devices have this one's latest commit. */
  readonly receipt: string;
}

export function syncPresentation(status: SyncStatus): SyncPresentation {
  const included = status.items.filter((item) => item.included);
  const changes = {
    uploads: included.filter(({ dirty, remoteDirty }) => dirty && !remoteDirty),
    downloads: included.filter(({ dirty, remoteDirty }) => !dirty && remoteDirty),
    both: included.filter(({ dirty, remoteDirty }) => dirty && remoteDirty),
    problems: status.issues.filter(({ reason }) => reason !== "first-sync"),
  };
  const excluded = new Set(status.config?.excludedKeys);
  const unfinished = new Set([...changes.both, ...changes.problems].map(({ key }) => key));
  return {
    ...changes,
    adoptionKeys: [...unfinished].filter((key) => !excluded.has(key)),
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

function receipt(status: SyncStatus): string {
  const others = otherDevices(status);
  if (others.length === 0) return "尚未发现另一台设备的同步记录";
  const behind = others.filter(({ receivedCurrent }) => !receivedCurrent);
  if (behind.length === 0) return "另一端已确认取回本机最新提交";
  return `${behind.map(({ name }) => name).join("、")}尚未确认取回本机最新提交`;
}
