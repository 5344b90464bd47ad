/*
 * Turns a sync status into plain data for the scope switches: entries with a title, a state and a
 * line of detail, plus the messages shown above the conversation entries. Items are converted one
 * by one, while conversation entries are worked out from the whole status together with the
 * enabled keys. The functions only read their arguments, so a caller can pass in choices that are
 * not saved yet.
 */
import type { ConversationSyncIssue, SyncStatus } from "@/domain/sync/status";

/** One switch of a group. */
export interface ScopeEntry {
  readonly key: string;
  readonly title: string;
  readonly included: boolean;
  readonly disabled: boolean;
  readonly detail: string;
}

export function itemEntry(
  item: SyncStatus["items"][number],
  issues: SyncStatus["issues"],
): ScopeEntry {
  const { key, title, included } = item;
  const hasIssue = issues.some((issue) => issue.key === key);
  return { key, title, included, disabled: false, detail: itemDetail(item, hasIssue) };
}

function itemDetail(
  { included, dirty, remoteDirty }: SyncStatus["items"][number],
  hasIssue: boolean,
): string {
  // The order of the checks sets the priority: a paused item says only that, and an issue shows
  // only when neither side has a change waiting.
  if (!included) return "已暂停同步";
  if (dirty) return remoteDirty ? "两端都有修改" : "待上传到远端";
  if (remoteDirty) return "待下载到本机";
  return hasIssue ? "同步未完成" : "已同步";
}

/** One entry for each work. Its conversations can sync only while the work itself does. */
export function conversationEntries(
  { items, conversations }: SyncStatus,
  enabledKeys: readonly string[],
): readonly ScopeEntry[] {
  if (!conversations) return [];
  const enabled = new Set(enabledKeys);
  return items
    .filter(({ kind }) => kind === "book" || kind === "long-book")
    .map(({ key, title, included }) => {
      const local = conversations.localSessions[key];
      const remote = conversations.remoteBooks[key];
      // A count that is zero or undefined is falsy and gets filtered out, so two local sessions
      // and none elsewhere give just "本机 2 个会话".
      const sessions = [
        local && `本机 ${local} 个会话`,
        remote?.sessions && `其他设备 ${remote.sessions} 个，约 ${sizeText(remote.bytes)}`,
      ].filter(Boolean);
      // A paused work shows as off even while its key is enabled. The key stays in the list, so
      // the choice comes back with the work.
      return {
        key,
        title,
        included: included && enabled.has(key),
        disabled: !included,
        detail: included ? sessions.join(" · ") || "暂无对话" : "作品未参与同步",
      };
    });
}

function sizeText(bytes: number): string {
  // Steps of 1024: 1536 bytes give "1.5 KB".
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

export function conversationMessages(status: SyncStatus): readonly string[] {
  const { conversations, items, devices } = status;
  if (!conversations) return [];
  // An issue can belong to an item or a device, so one map holds both, with device ids under a
  // "device:" prefix. Without a match the issue's own title is used, unless the key ends with it:
  // "device:7" titled "7" yields an empty name, and the message then has no name or colon.
  const names = new Map([
    ...items.map(({ key, title }) => [key, title] as const),
    ...devices.map(({ id, name }) => [`device:${id}`, name] as const),
  ]);
  // An id says nothing to the author.
  const nameOf = ({ key, title }: ConversationSyncIssue) =>
    names.get(key) ?? (key.endsWith(title) ? "" : title);
  const { enabledKeys, remoteDevices, lastRun, issues } = conversations;
  const isAlone = enabledKeys.length > 0 && remoteDevices === 0;
  return [
    ...(isAlone ? ["另一台设备升级到支持对话同步的版本并开启后，才能互相同步。"] : []),
    ...(lastRun
      ? [`上次同步对话：上传 ${lastRun.uploaded} 个，下载 ${lastRun.downloaded} 个`]
      : []),
    ...issues.map((issue) => [nameOf(issue), ISSUE_TEXTS[issue.code]].filter(Boolean).join("：")),
  ];
}

const ISSUE_TEXTS: Readonly<Record<ConversationSyncIssue["code"], string>> = {
  conversationsBusy: "作品的对话正在使用，稍后再同步。",
  conversationsChanged: "部分对话已在本机变化，下次同步时再合并。",
  conversationsFailed: "对话未能同步，请稍后重试。",
  conversationsUnreadable: "有设备的对话记录无法读取，已跳过；请在该设备上再同步一次。",
  conversationsWorkMissing: "作品不在本机，暂不同步对话。",
};
