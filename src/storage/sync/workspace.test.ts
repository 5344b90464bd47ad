/*
 * Drives the sync workspace through the app's own storage, on devices whose file operations can be
 * recorded or made to fail. Three items from another device are applied to a freshly started
 * device, and the tests then compare what `list`, a reload and the raw files show. The later tests
 * interrupt a write, restart the device, and check which works are locked until a replay of the
 * stored intent succeeds. Faults are set after the setup and replaced by `NO_FAULTS` to let
 * recovery finish, so the order of these assignments is part of each such test.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { sameSyncContent } from "@/domain/sync/content";
import { syncDependencies } from "@/domain/sync/dependencies";
import { SyncItemValidationError } from "@/domain/sync/errors";
import { type SyncItem, syncKey } from "@/domain/sync/item";
import { createShortProjectTemplate } from "@/domain/templates/book-template";
import { faultyFiles } from "../../../tests/support/disk/faults";
import { FaultyDevice, failingReads, NO_FAULTS } from "../../../tests/support/disk/faulty-device";
import { newStory } from "../../../tests/support/storage/books";
import { textsIn } from "../../../tests/support/storage/files";
import { appStorageOn, newNovel, putWorks } from "../../../tests/support/storage/workspace";
import {
  claimedDevice,
  itemsOfAnotherDevice,
  markdownPaths,
  withFiles,
} from "../../../tests/support/sync/workspace";

/**
 * Built once when the module loads and shared by the tests below. Variants are derived with
 * `withFiles`, `withJson` or a spread.
 */
const { story, novel, library } = await itemsOfAnotherDevice();
const NOVEL_ROOT = "catalog-projects/long-books/longbook_sea";
/**
 * Relative to the project's folder, so it serves both as a key in `files` and, after `NOVEL_ROOT`,
 * as a path in the backend.
 */
const { documentPath: CHAPTER } = newNovel().initialDocument;

/**
 * Starts the workspace first, then applies the items one after another. The null for `expected`
 * says that no such work may be there yet. Without items, the device has been started but has
 * received nothing. The returned `files` records calls and steps, which tests slice to ignore this
 * setup.
 */
async function deviceWith(...items: readonly SyncItem[]) {
  const device = await claimedDevice();
  const files = faultyFiles(device.files);
  const storage = appStorageOn({ ...device, files });
  await storage.workspace.bootstrap();
  for (const item of items) await storage.deviceSyncWorkspace.apply(syncKey(item), null, item);
  return { ...storage, sync: storage.deviceSyncWorkspace, backend: storage.files.backend, files };
}

/**
 * Replaces top-level fields in one JSON file of the item. A field given as `undefined` is left out
 * by `JSON.stringify`, which is how a missing field is made. The path must exist in the item, as
 * the empty fallback does not parse.
 */
function withJson(item: SyncItem, path: string, fields: object): SyncItem {
  const json = { ...JSON.parse(item.files[path] ?? ""), ...fields };
  return withFiles(item, { [path]: JSON.stringify(json) });
}

test("received items open in the app, and are listed with the content that arrived", async () => {
  const { sync, workspace } = await deviceWith(story, novel, library);
  const loaded = await workspace.reload();
  expect(loaded.workspace?.catalog.projects.map(({ title }) => title)).toEqual(["雨夜", "灯塔"]);
  expect(loaded.catalogLibraries?.materials).toMatchObject([{ title: "人物", revision: 1 }]);

  const { items, issues } = await sync.list();
  expect(issues).toEqual([]);
  // Compares by position, so the order of the list is checked too. An item that is absent becomes
  // null and counts as a difference.
  expect(
    [story, novel, library].map((item, at) => sameSyncContent(item, items[at] ?? null)),
  ).toEqual([true, true, true]);
  // The conversation is bound to the local id, which differs from the id in the item's key.
  expect(await sync.conversationTarget(syncKey(story))).toEqual({
    workspaceType: "short",
    projectId: expect.stringMatching(/^book_import_/),
  });
  // A library's key is not a work key, so there is no conversation target for it.
  expect(await sync.conversationTarget(syncKey(library))).toBeNull();
});

test("devices that receive a work at one moment begin its chats under different ids", async () => {
  // With the clock pinned, the session ids can't differ merely because one device was set up later
  // than the other.
  vi.setSystemTime("2026-01-01T08:00:00.000Z");
  onTestFinished(() => void vi.useRealTimers());
  const ids = [];
  for (const { sync, conversations } of [await deviceWith(story), await deviceWith(story)]) {
    const target = await sync.conversationTarget(syncKey(story));
    const { conversation } = await conversations.open("short", target?.projectId ?? "");
    ids.push(conversation.activeSessionId);
  }
  expect(new Set(ids).size).toBe(2);
});

test("an unchanged project is the same item and is not read; an edit is seen", async () => {
  const { sync, files, documents } = await deviceWith(story, novel, library);
  const first = (await sync.list()).items;
  const before = files.calls.length;
  const second = (await sync.list()).items;
  // Identity, not equality: the second listing must hand back the same objects as the first.
  expect(second.every((item, at) => item === first[at])).toBe(true);
  // Only text reads are ruled out. Listing folders is still allowed, since a change has to be
  // noticed somehow.
  expect(files.calls.slice(before).filter((call) => call.startsWith("readText"))).toEqual([]);

  await documents.save(newNovel().initialDocument, "灯灭了。");
  // Index 1 is the novel, as the list keeps story, novel, library.
  expect((await sync.list()).items[1]?.files[CHAPTER]).toBe("灯灭了。");
});

test("an update touches only the files that differ, and keeps what is local", async () => {
  // The stored version has a note that the next version lacks, so the update has one file to write
  // and one to delete.
  const old = withFiles(novel, { "notes/old.md": "旧" });
  const { sync, files, backend } = await deviceWith(old);
  // This file is not part of the item. The update below still passes its comparison with `old`,
  // and must leave the file alone.
  await backend.write(`${NOVEL_ROOT}/conversation.json`, "local");
  const before = files.steps.length;
  await sync.apply(syncKey(novel), old, withFiles(novel, { [CHAPTER]: "新" }));

  // Keeps the moves and deletions under the long books and cuts each down to its path inside the
  // project. A rewritten but unchanged file would show up here as an extra entry.
  const changed = files.steps
    .slice(before)
    .filter((step) => /^(move|delete).*long-books/.test(step))
    .map((step) => step.split(`${NOVEL_ROOT}/`).at(-1));
  expect(changed).toEqual([CHAPTER, "notes/old.md"]);
  expect(await backend.read(`${NOVEL_ROOT}/conversation.json`)).toBe("local");
});

test("a book made here keeps its ids and its place when it is written back", async () => {
  const { sync, workspace, documents } = await deviceWith(story);
  const now = "2026-01-01T08:00:00.000Z";
  const own = createShortProjectTemplate({
    projectId: "book_a",
    title: "自己的",
    genre: "悬疑",
    now,
  });
  await workspace.createProject(own);
  // The fallback satisfies the type. If the book were not listed, the story's key would not match
  // `book:book_a` and `apply` would refuse it.
  const listed = (await sync.list()).items.find(({ id }) => id === "book_a") ?? story;
  const next = withFiles(listed, { [own.initialDocument.documentPath]: "改过" });
  await sync.apply("book:book_a", listed, next);

  expect((await documents.read(own.initialDocument)).content).toBe("改过");
  const titles = (await workspace.reload()).workspace?.catalog.projects.map(({ title }) => title);
  // The new book still comes second, so writing it back did not register it anew elsewhere in the
  // order.
  expect(titles).toEqual(["雨夜", "自己的"]);
});

test("a removed project lies in the recovery area, and leaves the registry and its group", async () => {
  const { sync, workspace, backend, projects } = await deviceWith(library);
  // The group names the library in one slot, which the removal has to empty. Otherwise the group
  // would depend on an item that is gone.
  const members = { other: library.id };
  await projects.libraries.createGroup({ domain: "material", title: "组", members });
  await sync.apply(syncKey(library), library, null);
  const group = (await sync.list()).items.find(({ kind }) => kind === "material-group");
  expect(JSON.parse(group?.files["quillmere.json"] ?? "")).toMatchObject({ members: {} });
  expect(group && syncDependencies(group)).toEqual([]);
  // Without the removal from the registry, the missing folder would be kept there as an
  // unavailable library.
  expect((await workspace.reload()).catalogLibraries).toMatchObject({
    materials: [],
    projectDiagnostics: [],
  });
  // The library's text is still found after the removal, because the folder's content goes to the
  // recovery area.
  expect(Object.values(await textsIn(backend, "device-sync-recovery"))).toContain("他不说话。");
});

describe("a write is refused, and changes nothing", () => {
  const edited = withFiles(novel, { [CHAPTER]: "远端" });
  // Each row gives the files changed behind the sync's back, the expected item and the message.
  // The damaged work is refused because `expected` is the novel: with null, `apply` would take the
  // call as a request to repair it.
  test.each<[string, Record<string, string>, SyncItem | null, string]>([
    ["after a local edit", { [CHAPTER]: "本机" }, novel, "正文已发生新修改"],
    ["when the work was not expected", {}, null, "正文已发生新修改"],
    ["during a transaction", { "transactions/append-intent.json": "{}" }, novel, "未完成的写入"],
    ["when the work is damaged", { "long/index.json": "{" }, novel, "此作品不可读"],
  ])("%s", async (_, local, expected, message) => {
    const { sync, backend } = await deviceWith(novel);
    for (const [path, text] of Object.entries(local)) {
      await backend.write(`${NOVEL_ROOT}/${path}`, text);
    }
    // Taken after the local files are written, so the comparison covers only what the refused
    // `apply` did.
    const before = await textsIn(backend);
    await expect(sync.apply(syncKey(novel), expected, edited)).rejects.toThrow(message);
    expect(await textsIn(backend)).toEqual(before);
  });

  // The long name has 75 characters but takes 219 bytes in UTF-8. The lone surrogate has no UTF-8
  // form, and the accented letter is written as two code points that normalisation would join.
  test.each([
    ["a name that is too long", `${"章".repeat(72)}.md`, ""],
    ["half a character", "a.md", "\ud83d"],
    ["a name that listings would change", "e\u0301.md", ""],
    ["a folder name that ends in a space", "a /b.md", ""],
    ["a folder in the place of a stored file", "old.md/b.md", ""],
  ])("for %s", async (_, path, text) => {
    // The next version drops `old.md`, yet a folder of that name is still refused, because the new
    // paths are checked against the files that are stored now.
    const old = withFiles(novel, { "old.md": "" });
    const { sync, backend } = await deviceWith(old);
    const before = await textsIn(backend);
    const writing = sync.apply(syncKey(novel), old, withFiles(novel, { [path]: text }));
    await expect(writing).rejects.toBeInstanceOf(SyncItemValidationError);
    expect(await textsIn(backend)).toEqual(before);
  });
});

test.each<[string, SyncItem, string]>([
  ["a missing chapter", withFiles(novel, { [CHAPTER]: null }), "缺少索引引用的文件"],
  ["a missing entry", withFiles(library, { [markdownPaths(library)[0] ?? ""]: null }), "缺少索引"],
  ["another title", { ...story, title: "别的" }, "作品身份不一致。"],
  ["a file that is not synced", withFiles(story, { "agent/a.md": "" }), "不受支持的文件"],
  ["no JSON", withFiles(novel, { "long/index.json": "{" }), "长篇索引不是有效 JSON"],
  ["a newer field", withJson(novel, "long/index.json", { x: 1 }), "长篇索引包含当前手机版本不支持"],
  [
    "a missing field",
    withJson(novel, "quillmere.json", { genre: undefined }),
    "长篇清单结构或引用",
  ],
  [
    "records of two versions",
    withJson(novel, "quillmere.json", { updatedAt: "2027-01-01T00:00:00.000Z" }),
    "长篇清单与索引的版本不一致",
  ],
])("an item with %s is invalid", async (_, item, message) => {
  // The device holds no items, since `validate` judges the item alone and compares it with nothing
  // stored.
  await expect((await deviceWith()).sync.validate(item)).rejects.toThrow(message);
});

describe("no project is ever left out silently, which would publish its deletion", () => {
  // The patterns hit the chapter texts, a folder inside the novel, the parent of all long books,
  // and the manifests.
  test.each([/\.md$/, /\/long$/, /long-books$/, /quillmere\.json$/])(
    "when reading %s fails",
    async (pattern) => {
      const device = new FaultyDevice();
      await device.platform.claimWorkspace();
      await putWorks(device.platform);
      // Set only after the works are stored, so the fault strikes the listing and not the setup.
      device.faults = failingReads(pattern);
      const listing = appStorageOn(device.platform).deviceSyncWorkspace.list();
      const keys = await listing.then(
        ({ items, issues }) => [...items.map(syncKey), ...issues.map(({ key }) => key)].sort(),
        () => null,
      );
      // Two outcomes are accepted: the whole listing fails, or both works are named, as items or
      // as issues. A shorter list of keys would look like a deletion.
      expect([null, ["book:book_rain", "long-book:longbook_sea"]]).toContainEqual(keys);
    },
  );

  test("a damaged book is named by its identity; leftovers are no works, copies are refused", async () => {
    const { sync, backend } = await deviceWith(story, novel);
    const [folder] = await backend.list("catalog-projects/books");
    await backend.write(`${folder?.path}/quillmere.json`, "{");
    await backend.write(`${NOVEL_ROOT}.deleting-1/a.md`, "");
    expect(await sync.list()).toMatchObject({
      items: [{ id: novel.id }],
      issues: [
        { key: "book:book_rain", message: "此作品结构不兼容或文件不完整，本次不参与同步。" },
      ],
    });
    // A second folder with the same content claims the same identity. This fails the whole listing
    // instead of becoming one issue, as neither folder can be preferred.
    for (const [path, text] of Object.entries(novel.files)) {
      await backend.write(`${NOVEL_ROOT}2/${path}`, text);
    }
    await expect(sync.list()).rejects.toThrow("本机存在重复的作品身份");
  });
});

test("a write that keeps failing locks only its work, until a later start finishes it", async () => {
  let device = new FaultyDevice();
  await device.platform.claimWorkspace();
  await putWorks(device.platform);
  const isChapter = (path: string) => path.includes(CHAPTER);
  // Only moves that touch the chapter fail. The intent can therefore be stored, and it outlives
  // the failed write.
  device.faults = ({ name, path }) => (name === "move" && isChapter(path) ? "fails" : undefined);
  const next = withFiles(novel, { [CHAPTER]: "远端" });
  const applying = appStorageOn(device.platform).deviceSyncWorkspace.apply(
    syncKey(novel),
    novel,
    next,
  );
  await expect(applying).rejects.toMatchObject({ name: "SyncPendingWriteError", root: NOVEL_ROOT });

  const { faults } = device;
  // The fault is carried over to the restarted device, so the replay at the start fails as well.
  device = Object.assign(device.restarted(), { faults });
  await device.platform.claimWorkspace();
  const { workspace, documents } = appStorageOn(device.platform);
  expect((await workspace.bootstrap()).recoveryWarnings[0]?.message).toBe(
    "「灯塔」上次同步写入未完成：无法移动本地工作区文件（第 1/1 个文件）。该作品已暂停编辑，其他作品不受影响；重启应用或再次同步时会自动重试。",
  );
  await expect(documents.save(newNovel().initialDocument, "本机")).rejects.toThrow("已暂停编辑");
  await documents.save(newStory().initialDocument, "照常");

  device.faults = NO_FAULTS;
  // The reload replays the intent, which brings in the other device's text and lifts the lock.
  expect(await workspace.reload()).toMatchObject({ document: "远端", recoveryWarnings: [] });
  await documents.save(newNovel().initialDocument, "本机");
});

test("an intent that fails to be read locks every work, since its replay would overwrite one", async () => {
  let device = new FaultyDevice();
  await device.platform.claimWorkspace();
  await putWorks(device.platform);
  device.faults = ({ name, path }) =>
    name === "move" && path.includes(CHAPTER) ? "dies" : undefined;
  const next = withFiles(novel, { [CHAPTER]: "远端" });
  // Not awaited: the device dies during this write, and the test waits for that death instead.
  void appStorageOn(device.platform).deviceSyncWorkspace.apply(syncKey(novel), novel, next);
  await device.death;

  device = device.restarted();
  // Moves work again, and only reading the intent fails. The app can't tell which work the intent
  // concerns.
  device.faults = ({ name, path }) =>
    name === "readText" && path.endsWith("sync-intent.json") ? "fails" : undefined;
  await device.platform.claimWorkspace();
  const { workspace, documents } = appStorageOn(device.platform);
  expect((await workspace.bootstrap()).recoveryWarnings[0]?.message).toContain("无法读取");
  await expect(documents.save(newNovel().initialDocument, "本机")).rejects.toThrow("已暂停编辑");

  device.faults = NO_FAULTS;
  expect(await workspace.reload()).toMatchObject({ document: "远端", recoveryWarnings: [] });
  await documents.save(newNovel().initialDocument, "本机");
});

// One text is no JSON at all, the other is JSON without the fields of an intent. Both take the
// same way.
test.each(["{", "{}"])("an intent that reads %s is set aside, and ends no sync", async (text) => {
  const { sync, backend, workspace } = await deviceWith(novel);
  const intent = "config/device-sync-intent.json";
  await backend.write(intent, text);
  expect((await workspace.bootstrap()).recoveryWarnings[0]?.message).toContain("已损坏并换名保留");
  // `apply` finishes pending intents first, so it succeeds only if the damaged one no longer
  // stands in the way.
  await sync.apply(syncKey(story), null, story);
});

test("a damaged intent that can't be set aside yet doesn't stop the start", async () => {
  const device = new FaultyDevice();
  await device.platform.claimWorkspace();
  await putWorks(device.platform);
  const { workspace, files } = appStorageOn(device.platform);
  await files.backend.write("config/device-sync-intent.json", "{}");
  // Setting the intent aside needs a move, so it stays in place until the fault is lifted.
  device.faults = ({ name }) => (name === "move" ? "fails" : undefined);
  expect((await workspace.bootstrap()).recoveryWarnings[0]?.message).toContain("已暂停同步");
  device.faults = NO_FAULTS;
  expect((await workspace.reload()).recoveryWarnings[0]?.message).toContain("已损坏并换名保留");
});

test("another device's first import does not take the identity of this device's", async () => {
  const other = await deviceWith();
  await other.root.saveDocument("那边的");
  await other.workspace.reload();
  // The fallback is for the type only, and the check of the id below would expose it.
  const [imported = story] = (await other.sync.list()).items;
  expect(imported.id).toBe("book_legacy");

  const { sync, root, workspace } = await deviceWith();
  await root.saveDocument("这边的");
  // This device has saved a root text but not reloaded since. The received work takes the first
  // import's id, so the local text must be imported under another one.
  await sync.apply(syncKey(imported), null, imported);
  await workspace.reload();
  const texts = (await sync.list()).items.flatMap(({ files }) => Object.values(files));
  expect(texts).toEqual(expect.arrayContaining(["那边的", "这边的"]));

  // Its root files do not bring a work back that sync has removed.
  await other.sync.apply(syncKey(imported), imported, null);
  // The root files still exist on the other device. If they passed for a first text again, this
  // reload would import them and undo the removal.
  expect((await other.workspace.reload()).document).not.toBe("那边的");
});
