import { expect, test } from "vitest";
import type { SyncItem } from "@/domain/sync/item";
import { type SyncIssue, syncIssue } from "@/domain/sync/metadata";
import { IDLE_SYNC_PROGRESS, type SyncProgress, type SyncStatus } from "@/domain/sync/status";
import {
  DEFAULT_CONNECTION_DRAFT,
  JIANGUOYUN_ENDPOINT,
  readJoinCode,
  receiverNote,
} from "./connection/draft";
import { deletionNote, issueSubject, pendingDeletionNote } from "./issue-texts";
import { conversationEntries, conversationMessages } from "./scope/entries";
import { syncPresentation } from "./status/presentation";
import { syncProgressPresentation } from "./status/progress";

const SYNCED: SyncStatus = {
  config: { ...DEFAULT_CONNECTION_DRAFT, excludedKeys: ["off"] },
  credentialSaved: true,
  deviceId: "own",
  lastSuccessAt: null,
  lastCheckedAt: "2026-03-10T12:00:00.000Z",
  firstSyncConfirmed: true,
  progress: IDLE_SYNC_PROGRESS,
  items: [],
  issues: [],
  devices: [],
  history: [],
};

const NO_CONVERSATIONS = {
  enabledKeys: [],
  remoteBooks: {},
  remoteDevices: 0,
  localSessions: {},
  lastRun: null,
  issues: [],
};

const item = (key: string, dirty = false, remoteDirty = false) =>
  ({ key, title: key, kind: "book", included: key !== "off", dirty, remoteDirty }) as const;
const issue = (key: string, reason: SyncIssue["reason"] = "conflict") =>
  syncIssue({ key, title: key, reason, message: "", local: null });
const progress = (changes: Partial<SyncProgress>) => ({
  progress: { ...IDLE_SYNC_PROGRESS, ...changes },
});

test("an item is counted once, and a paused one is never adopted", () => {
  const items = [
    item("up", true),
    item("down", false, true),
    item("both", true, true),
    item("off", true, true),
  ];
  const issues = [issue("__first__", "first-sync"), issue("off"), issue("down"), issue("both")];
  expect(syncPresentation({ ...SYNCED, items, issues })).toMatchObject({
    uploads: [{ key: "up" }],
    downloads: [{ key: "down" }],
    both: [{ key: "both" }],
    adoptionKeys: ["both", "down"],
    title: "3 项同步未完成",
  });
});

test("after a failed upload the author is offered it again, with the reason", () => {
  const items = [item("a", true), item("b", true), item("c", true)];
  const issues = ["a", "b"].map((key) => ({ ...issue(key, "failed"), message: "网盘空间不足。" }));
  const unbound = { ...issue("c", "unsupported"), message: "绑定的资料库已被删除。" };
  expect(syncPresentation({ ...SYNCED, items, issues: [...issues, unbound] })).toMatchObject({
    adoptionKeys: [],
    obstacles: [
      "“a”等 2 项：网盘空间不足。",
      "“c”：绑定的资料库已被删除。",
      "文字已保存在本机；处理后再点“上传本机修改”。",
    ],
  });
  expect(syncPresentation({ ...SYNCED, issues: [issue("a")] }).obstacles).toEqual([]);
});

test("the buttons for all items say what they delete, and on which side", () => {
  const items = [
    { ...item("book:雨", false, true), title: "雨", deletedOn: "remote" },
    { ...item("雪", true, true), deletedOn: "local" },
    { ...item("只待下载", false, true), deletedOn: "remote" },
  ] as const;
  expect(
    syncPresentation({ ...SYNCED, items, issues: [issue("book:雨", "delete")] }).deletions,
  ).toEqual([
    "全部采用远端会删除“雨”，可在“历史与恢复”中找回，但不含本机的对话。",
    "全部采用本地会在其他设备上删除“雪”。",
  ]);
});

test("an issue names what it is about, and says which button deletes", () => {
  const [both, one] = [{ "a.md": "甲", "b.md": "乙" }, { "a.md": "丙" }];
  const book = (files: SyncItem["files"]): SyncItem => ({
    kind: "book",
    id: "雨",
    title: "雨",
    files,
  });
  const noteOf = (local: SyncIssue["local"], remote: SyncIssue["local"], base = local) => {
    const versions = [{ deviceName: "书房", item: remote, clock: {} }];
    return deletionNote({ ...issue("雨"), local, versions, paths: ["quillmere.json"], base });
  };
  expect(noteOf(book(both), book(both))).toBeNull();
  expect(noteOf(book(both), null)).toMatch(/^远端版本已删除此项，采用远端会同步删除/);
  expect(noteOf(null, book(both), book(one))).toMatch(/^本机已删除此项，采用远端会恢复它/);
  expect(noteOf(null, book(both))).toBeNull();
  expect(noteOf(book(both), book(one))).toMatch(/^远端已删除b.md，采用远端会同步删除/);
  expect(noteOf(book(one), book(both), book(both))).toMatch(/^本机已删除b.md，采用远端会恢复/);

  const waiting = { ...issue("雨", "unsupported"), paths: ["skill-library:x"] };
  const library = { ...item("skill-library:x"), title: "文风" };
  expect(issueSubject(waiting, [library])).toBe("涉及资料库：文风");
  expect(issueSubject({ ...waiting, paths: ["a.md"] }, [library])).toBe("涉及文件：a.md");
  expect(issueSubject({ ...waiting, paths: ["作品"] }, [library])).toBeNull();

  const versions = [{ deviceName: "书房", item: { ...book(one), title: "雪" }, clock: {} }];
  const renamed = { ...issue("雨"), paths: ["作品名称"], local: book(one), versions };
  expect(issueSubject(renamed, [])).toBe("涉及文件：作品名称（远端为“雪”）");
});

test("a deletion that waits is told from an edit", () => {
  const noteOf = (dirty: boolean, remoteDirty: boolean, deletedOn: "local" | "remote") =>
    pendingDeletionNote({ ...item("雨", dirty, remoteDirty), deletedOn });
  expect(pendingDeletionNote(item("雨", true, true))).toBeNull();
  expect(noteOf(true, false, "local")).toBe("本机已删除此项，上传会同步删除。");
  expect(noteOf(false, true, "remote")).toBe("远端已删除此项。");
  expect(noteOf(true, true, "local")).toMatch("采用本地会同步删除");
  expect(noteOf(true, true, "remote")).toMatch("采用远端会同步删除");
  const story = { ...item("book:雨", true, true), deletedOn: "remote" } as const;
  expect(pendingDeletionNote(story)).toMatch("不含本机的对话");
});

test.each<[Partial<SyncStatus>, string, string]>([
  [{}, "已对齐", "本机与远端已同步"],
  [
    { conversations: { ...NO_CONVERSATIONS, enabledKeys: ["book:a"] } },
    "已对齐",
    "作品与资料已同步；新对话在上传或下载时一并同步",
  ],
  [{ lastCheckedAt: null }, "待检查", "本机无待上传修改，尚未检查远端"],
  [{ items: [item("a", false, true)] }, "待同步", "1 项远端更新待下载"],
  [progress({ phase: "failed" }), "未完成", "操作未完成，暂不能确认最新状态"],
  [{ firstSyncConfirmed: false }, "待初始化", "首次同步：对齐所选内容"],
])("only a checked status without changes reads as in step: %j", (changes, badge, detail) => {
  expect(syncProgressPresentation({ ...SYNCED, ...changes }, false)).toMatchObject({
    badge,
    detail,
  });
});

test("the receipt names the other devices that are behind", () => {
  const devices = ["own", "甲", "乙", "丙"].map((id) => ({
    id,
    name: id,
    updatedAt: "",
    receivedCurrent: id === "乙",
  }));
  expect(syncPresentation({ ...SYNCED, devices }).receipt).toBe("甲、丙尚未确认取回本机最新提交");
});

test.each<[Partial<SyncProgress>, boolean, object]>([
  [
    {
      phase: "transferring",
      item: { step: "uploading", title: "雨：夜\n二" },
      completed: 1,
      total: 4,
    },
    true,
    { badge: "上传中", detail: "正在处理：雨：夜\n二", percent: 25, count: "1 / 4 项" },
  ],
  [
    { phase: "applying", completed: 9, total: 4, filesCompleted: -1, filesTotal: 3 },
    true,
    { badge: "写入中", percent: 100, secondary: "当前作品文件 0 / 3" },
  ],
  [{ phase: "transferring" }, true, { badge: "读取中", percent: 0, count: "请稍候" }],
  [{ phase: "complete", completed: 3, total: 3 }, true, { badge: "处理中", count: "请稍候" }],
  [{ phase: "complete", completed: 3, total: 3 }, false, { badge: "已完成", count: "3 / 3 项" }],
  [{ phase: "cancelled", completed: 1, total: 3 }, false, { badge: "已取消", count: "—" }],
])("progress %j, running: %s", (changes, pending, shown) => {
  expect(syncProgressPresentation({ ...SYNCED, ...progress(changes) }, pending)).toMatchObject(
    shown,
  );
});

test("conversations are described work by work, and follow the work's own switch", () => {
  const status: SyncStatus = {
    ...SYNCED,
    items: [item("a"), item("b"), item("off"), { ...item("model"), kind: "model-config" }],
    devices: [{ id: "x", name: "书房", updatedAt: "", receivedCurrent: true }],
    conversations: {
      ...NO_CONVERSATIONS,
      remoteBooks: { a: { sessions: 3, bytes: 1536 }, b: { sessions: 0, bytes: 9 } },
      localSessions: { a: 2, b: 0 },
      issues: [
        { key: "conversations", title: "", code: "conversationsFailed" },
        { key: "device:x", title: "x", code: "conversationsUnreadable" },
        { key: "book:gone", title: "book:gone", code: "conversationsWorkMissing" },
      ],
    },
  };
  expect(conversationEntries(status, ["a", "off"])).toMatchObject([
    { included: true, detail: "本机 2 个会话 · 其他设备 3 个，约 1.5 KB" },
    { included: false, detail: "暂无对话" },
    { included: false, disabled: true, detail: "作品未参与同步" },
  ]);
  expect(conversationMessages(status)).toEqual([
    "对话未能同步，请稍后重试。",
    "书房：有设备的对话记录无法读取，已跳过；请在该设备上再同步一次。",
    "作品不在本机，暂不同步对话。",
  ]);
});

test.each([
  [JIANGUOYUN_ENDPOINT, "jianguoyun", "dav.jianguoyun.com"],
  ["https://dav.jianguoyun.com.evil.example/dav/", "webdav", "dav.jianguoyun.com.evil.example"],
  ["https://dav.jianguoyun.com:8443/dav/", "webdav", "dav.jianguoyun.com"],
])("a join code that leads to %s shows the form of %s", (endpoint, provider, host) => {
  const config = { provider: "jianguoyun", endpoint, username: "a", spaceId: "s" };
  const code = { schemaVersion: 1, kind: "quillmere.sync.join", config };
  expect(readJoinCode(JSON.stringify(code))).toMatchObject({ endpoint, provider });
  expect(receiverNote(endpoint)).toContain(`发往 ${host}，`);
});
