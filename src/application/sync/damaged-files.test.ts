// One damaged file ends no sync, reaches no other device, and comes back from the storage.
import { expect, test } from "vitest";
import { SYNC_WRITE_INTENT } from "@/storage/sync/write-intent";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { doneValue } from "../../../tests/support/apps/outcome";
import {
  DAMAGES,
  type Damage,
  damageFiles,
  gone,
  lostFiles,
  storageOf,
} from "../../../tests/support/disk/damage";
import { NO_FAULTS } from "../../../tests/support/disk/faulty-device";
import { required } from "../../../tests/support/required";
import { MIXED_MATERIALS } from "../../../tests/support/storage/libraries";
import { SyncApp, startSyncApps } from "../../../tests/support/sync/apps";

const { emptied, zeroed, "cut in half": cut } = DAMAGES;

/**
 * Selects the body text of the work whose tree carries exactly this title, since one work can
 * offer several editable texts. It reads the trees of the app it is given, so after a restart the
 * caller has to pass the new app.
 */
async function open({ state }: SyncApp, title: string): Promise<void> {
  const tree = required(state.workspaceTrees.find(({ label }) => label === title));
  const texts = [...editableSelections([tree])];
  const body = texts.find(({ documentPath }) => documentPath.includes("body"));
  doneValue(await state.selectWorkspaceDocument(required(body)));
}

/**
 * Opens the text first because updateDocument takes no target and works on the document that is
 * selected. The flush is awaited before saveState is read, so a caller may go on to damage or sync
 * the file.
 */
async function type(app: SyncApp, title: string, text: string): Promise<void> {
  await open(app, title);
  app.state.updateDocument(text);
  await app.state.flushPending();
  expect(app.state.saveState).toBe("saved");
}

async function expectText(app: SyncApp, title: string, text: string): Promise<void> {
  await open(app, title);
  expect(app.state.document).toBe(text);
}

/**
 * The damage is done after the device restarts and before an app starts on it, so the new app
 * meets the damaged file as it loads. Callers go on with `next` instead of the app they passed in,
 * and keep `damaged` for lostFiles.
 */
async function restartDamaged(app: SyncApp, file: RegExp, damage: Damage) {
  const device = app.device.restarted();
  await device.platform.claimWorkspace();
  const damaged = await damageFiles(device.disk, file, damage);
  const next = await new SyncApp(app.server, device).start();
  return { next, damaged };
}

/**
 * Gives 雨夜 the kind under test and 晴天 the other length: "long" is paired with "short", while
 * "short" and "script" are paired with "long". A file pattern for the one kind then leaves 晴天
 * whole, as the work that has to go on syncing. On return both devices hold 第一稿 in both works.
 */
async function startWithWorks(kind: "short" | "script" | "long") {
  const apps = await startSyncApps();
  const { a, b } = apps;
  await a.write(kind, "雨夜", "");
  await type(a, "雨夜", "第一稿");
  await a.write(kind === "long" ? "short" : "long", "晴天", "");
  await type(a, "晴天", "第一稿");
  await a.sync();
  await b.sync();
  return apps;
}

test.each([
  ["short", /books\/book_\w+\/quillmere\.json$/, zeroed],
  ["short", /books\/book_\w+\/quillmere\.json$/, gone],
  ["script", /books\/script_\w+\/quillmere\.json$/, cut],
  ["long", /long-books\/\w+\/quillmere\.json$/, emptied],
  ["long", /long-books\/\w+\/long\/index\.json$/, cut],
] as const)(
  "the damaged structure of a %s (%s) comes back around the texts that are here",
  async (kind, file, damage) => {
    const { a, b } = await startWithWorks(kind);
    // This draft is saved but not synced, so the device about to be damaged holds the only copy,
    // and b still has 第一稿.
    await type(a, "雨夜", "第二稿");
    const { next, damaged } = await restartDamaged(a, file, damage);
    await type(next, "晴天", "第二稿");
    const { issues } = await next.sync();
    // Only the damaged work raises a question. The edit made to 晴天 after the damage goes out in
    // this same sync, while b keeps its old text of 雨夜.
    expect(issues).toMatchObject([{ title: "雨夜", reason: "conflict" }]);
    expect((await b.sync()).issues).toEqual([]);
    await expectText(b, "晴天", "第二稿");
    await expectText(b, "雨夜", "第一稿");

    const keys = issues.map(({ key }) => key);
    // Adopting the remote side brings the structure back, yet the text stays at 第二稿 instead of
    // falling back to the stored 第一稿. The plain sync that follows carries it to b.
    expect((await next.sync({ adoption: { side: "remote", keys } })).issues).toEqual([]);
    await expectText(next, "雨夜", "第二稿");
    expect((await next.sync()).issues).toEqual([]);
    expect((await b.sync()).issues).toEqual([]);
    await expectText(b, "雨夜", "第二稿");
    expect(await lostFiles(next.device.disk, damaged)).toEqual([]);
  },
);

test.each([
  ["short", /books\/book_\w+\/quillmere\.json$/, zeroed],
  ["long", /long-books\/\w+\/long\/index\.json$/, cut],
] as const)(
  "a %s whose structure comes back (%s) takes in what was written elsewhere meanwhile",
  async (kind, file, damage) => {
    const { a, b } = await startWithWorks(kind);
    // The newer draft is in the storage before a restarts, and a's own copy is still 第一稿. The
    // repair must not put that older local text in place of the newer one.
    await type(b, "雨夜", "第二稿");
    await b.sync();
    const { next } = await restartDamaged(a, file, damage);
    const keys = (await next.sync()).issues.map(({ key }) => key);
    expect((await next.sync({ adoption: { side: "remote", keys } })).issues).toEqual([]);
    // Both apps sync before any text is compared, with the repaired one first, so an old draft
    // that it sent out would show up on b as well.
    for (const app of [next, b]) expect((await app.sync()).issues).toEqual([]);
    for (const app of [next, b]) await expectText(app, "雨夜", "第二稿");
  },
);

test("a structure that came back and is damaged again gives the author the texts again", async () => {
  const { a } = await startWithWorks("long");
  const index = /long\/index\.json$/;
  const { next } = await restartDamaged(a, index, cut);
  const keys = (await next.sync()).issues.map(({ key }) => key);
  await next.sync({ adoption: { side: "remote", keys } });
  // Typed after the repair and not synced, so the second damage hits a structure around a draft
  // that the storage doesn't have.
  await type(next, "雨夜", "第二稿");
  const { next: again } = await restartDamaged(next, index, cut);
  const found = again.state.workspaceTrees.filter(({ label }) => label === "找回的文字：雨夜");
  // Only titles are compared, so the test counts on a recovered text being titled with its own
  // words.
  const texts = [...editableSelections(found)].map(({ title }) => title).join();
  expect(texts).toContain("第二稿");
});

test("a lost text comes back beside a document that was created since", async () => {
  const { a, b } = await startWithWorks("short");
  await open(a, "雨夜");
  const { projectId } = required(a.state.activeDocument);
  const { revision } = doneValue(await a.state.loadWorkspacePlotStructure(projectId, "short"));
  const stage = { type: "create", title: "伏笔", description: "线索" } as const;
  // The new document is made after both devices have synced and before the body is lost, so it
  // exists on this device alone. Adopting the remote side has to bring the body back without
  // dropping it.
  doneValue(await a.state.mutateWorkspacePlotStructure(projectId, "short", revision, stage));
  const { next } = await restartDamaged(a, /books\/book_\w+\/.*\.body\.md$/, gone);
  const { issues } = await next.sync();
  const keys = issues.map(({ key }) => key);
  expect((await next.sync({ adoption: { side: "remote", keys } })).issues).toEqual([]);
  for (const app of [next, b]) {
    expect((await app.sync()).issues).toEqual([]);
    await expectText(app, "雨夜", "第一稿");
    const titles = [...editableSelections(app.state.workspaceTrees)].map(({ title }) => title);
    expect(titles).toContain("伏笔");
  }
});

test.each([emptied, gone])(
  "a received story whose identity is damaged ends no sync",
  async (damage) => {
    const { a, b } = await startWithWorks("short");
    // The ids are kept in their order from before the damage. Comparing them at the end shows that
    // 雨夜 came back as the same work and not as a second copy beside it.
    const works = a.state.workspaceTrees.map(({ projectId }) => projectId);
    const { next } = await restartDamaged(b, /project-sync-identity\.json$/, damage);
    await type(next, "晴天", "第二稿");
    const { issues } = await next.sync();
    // An emptied identity file raises a question about 雨夜, while a missing one raises none, so the
    // adoption further down is skipped in that case.
    expect(issues.map(({ title }) => title)).toEqual(damage === gone ? [] : ["雨夜"]);
    expect((await a.sync()).issues).toEqual([]);
    await expectText(a, "晴天", "第二稿");
    await expectText(a, "雨夜", "第一稿");
    const keys = issues.map(({ key }) => key);
    if (keys.length > 0) await next.sync({ adoption: { side: "remote", keys } });
    await type(next, "雨夜", "第二稿");
    expect((await next.sync()).issues).toEqual([]);
    expect((await a.sync()).issues).toEqual([]);
    expect(a.state.workspaceTrees.map(({ projectId }) => projectId)).toEqual(works);
    await expectText(a, "雨夜", "第二稿");
  },
);

test("a damaged work comes back from the history, and by an initialisation", async () => {
  const { a, b } = await startWithWorks("short");
  const manifest = /books\/book_\w+\/quillmere\.json$/;
  const { next } = await restartDamaged(a, manifest, emptied);
  const { history } = await next.request({ operation: "status" });
  const version = required(history.find(({ title, canRestore }) => title === "雨夜" && canRestore));
  await next.request({ operation: "restore", historyId: version.id });
  await expectText(next, "雨夜", "第一稿");

  // The restored work is damaged a second time, so that the initialisation from b has something to
  // bring back.
  const { next: again } = await restartDamaged(next, manifest, emptied);
  expect((await again.initializeFrom(b)).issues).toEqual([]);
  await expectText(again, "雨夜", "第一稿");
});

test("a library whose manifest is damaged ends no sync, and comes back whole", async () => {
  const { a, b } = await startSyncApps();
  doneValue(await a.state.createCatalogLibrary(MIXED_MATERIALS));
  const { id: libraryId, title } = required(a.state.catalogLibraries?.materials[0]);
  doneValue(await a.state.openLibrary({ domain: "material", libraryId, entryId: null }));
  const entry = { kind: "create-entry", title: "雨夜", stageId: "other" } as const;
  doneValue(await a.state.manageLibrary(entry));
  a.state.updateLibraryDocument("旧文");
  doneValue(await a.state.flushLibrary());
  await a.sync();
  await b.sync();

  // The first pass damages the device that made the library, the second the one that received it.
  for (const app of [a, b]) {
    const { next, damaged } = await restartDamaged(app, /materials\/.*\/quillmere\.json$/, cut);
    const { issues } = await next.sync();
    expect(issues).toMatchObject([{ title, reason: "conflict" }]);
    const keys = issues.map(({ key }) => key);
    expect((await next.sync({ adoption: { side: "remote", keys } })).issues).toEqual([]);
    // toMatchObject also compares the lengths of arrays, so a second copy of the library or of its
    // entry would fail here.
    expect(next.state.catalogLibraries?.materials).toMatchObject([
      { title, entries: [{ title: "雨夜" }] },
    ]);
    expect(await lostFiles(next.device.disk, damaged)).toEqual([]);
  }
});

test.each([/device-sync\.json$/, /device-sync-conversations\.json$/])(
  "a device whose record %s was damaged syncs again, and deletes or reverts nothing",
  async (file) => {
    const { a, b, spaceId } = await startWithWorks("short");
    await a.request({ operation: "configure-conversations", keys: [] });
    await a.sync();
    // One edit waits unsent on a, and the other is in the storage but has not reached a. Starting
    // over with a new record must lose neither of them.
    await type(a, "雨夜", "第二稿");
    await type(b, "晴天", "第二稿");
    await b.sync();
    const { next, damaged } = await restartDamaged(a, file, cut);
    expect(await next.state.isRecordUnreadable("sync")).toBe(true);
    doneValue(await next.state.setRecordAside("sync"));
    // The unreadable record is set aside first, and the device then joins the same space again
    // before it syncs.
    await next.join("甲", spaceId);
    const { issues } = await next.sync();
    // Questions of other kinds are allowed after joining anew; only one with the reason "delete"
    // fails the test.
    expect(issues.filter(({ reason }) => reason === "delete")).toEqual([]);
    await expectText(next, "雨夜", "第二稿");
    await b.sync();
    expect(b.titles).toHaveLength(2);
    await expectText(b, "晴天", "第二稿");
    expect(await lostFiles(next.device.disk, damaged)).toEqual([]);
  },
);

test("a recorded write that the device can't read locks the works until the author gives it up", async () => {
  const { a } = await startWithWorks("short");
  const device = a.device.restarted();
  await device.platform.claimWorkspace();
  await storageOf(device.disk).backend.write(SYNC_WRITE_INTENT, "{");
  // Only readText on this one path fails. Other calls get undefined, which means no fault, so the
  // app can still load the works.
  device.faults = ({ name, path }) =>
    name === "readText" && path.endsWith(SYNC_WRITE_INTENT) ? "fails" : undefined;
  const next = await new SyncApp(a.server, device).start();
  // Both works hold 第一稿, so the next check is valid whichever one is open: what is typed here must
  // not be taken.
  next.state.updateDocument("第二稿");
  expect(next.state.document).toBe("第一稿");
  await expect(next.sync()).rejects.toThrow("无法读取的同步写入记录");

  expect(await next.state.isRecordUnreadable("sync")).toBe(true);
  doneValue(await next.state.setRecordAside("sync"));
  expect((await next.sync()).issues).toEqual([]);
  await type(next, "雨夜", "第二稿");
  // The fault stays on while the record is set aside, the app syncs and the author types. It is
  // lifted before the disk is searched for the "{" that was written at the start.
  device.faults = NO_FAULTS;
  const text = { path: SYNC_WRITE_INTENT, text: "{" };
  expect(await lostFiles(device.disk, [text])).toEqual([]);
});
