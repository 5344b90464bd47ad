/*
 * Drives two whole apps, each with its own device, through device sync against a shared server,
 * and checks both the live editor state and what a restart reads back. Most cases bring both apps
 * to the same synced state, let them diverge, then sync in an order such as a, b, a, so that the
 * first uploads, the second merges and uploads, and the first downloads the result. To reach
 * moments inside a sync, they hold its server request or hook `device.faults`, which is called at
 * the device's file calls and can type text, fail the call or do nothing. A hook stays in place
 * until it is replaced, so it is reset to `NO_FAULTS` before the checks that need a working disk.
 */
import { describe, expect, test } from "vitest";
import { allConversationMessages } from "@/domain/conversation/sessions";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { latch } from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";
import {
  type FileCall,
  FULL_DISK,
  failingReads,
  NO_FAULTS,
} from "../../../tests/support/disk/faulty-device";
import { modelConfig } from "../../../tests/support/models/configs";
import { required } from "../../../tests/support/required";
import { MIXED_MATERIALS } from "../../../tests/support/storage/libraries";
import { conversationWithReply } from "../../../tests/support/storage/stored-proposals";
import { type SyncApp, startSyncApps } from "../../../tests/support/sync/apps";

/**
 * Four lines of one character each, so that edits to different lines can be told apart after a
 * merge: `a` turns 一 into 甲, `b` turns 四 into 乙, and typed letters go behind 三.
 */
const TEXT = "一\n二\n三\n四\n";
const BUSY = "作品正在生成或保存，请完成后再同步。";

/** Both apps show the same novel, and `a` has uploaded a new first line that `b` lacks. */
async function withPendingDownload() {
  // The last sync is `a`'s alone. `b` has synced the plain TEXT and has it open, so its next sync
  // finds 甲 in the first line waiting for it.
  const apps = await startSyncApps();
  const { a, b } = apps;
  await a.write("long", "灯塔", TEXT);
  await a.sync();
  await b.sync();
  // A selection taken from `a` also opens the text on `b`, because both devices use the same ids
  // for a synced work. `b` has to have synced first, or it would have nothing to select.
  doneValue(await b.state.selectWorkspaceDocument(openDocument(a)));
  a.state.updateDocument(TEXT.replace("一", "甲"));
  await a.sync();
  return apps;
}

/** Both devices have the same library open. */
async function withOpenLibrary() {
  const { a, b } = await startSyncApps();
  doneValue(await a.state.createCatalogLibrary(MIXED_MATERIALS));
  const libraryId = required(a.state.catalogLibraries?.materials[0]).id;
  // `a` goes first, so the library is uploaded before `b` syncs and then opens it by the same id.
  for (const app of [a, b]) {
    await app.sync();
    doneValue(await app.state.openLibrary({ domain: "material", libraryId, entryId: null }));
  }
  return { a, b, libraryId };
}

function openDocument({ state: { activeDocument } }: SyncApp) {
  if (activeDocument === null) throw new Error("No document is open.");
  return activeDocument;
}

/** Runs the step when the sync has listed the local works, and before it writes. */
async function syncAround(app: SyncApp, step: () => unknown) {
  // `asked` opens when the sync's request arrives, and `released` lets the server answer it. The
  // step runs between the two, while the sync is waiting for its answer.
  const [asked, released] = [latch(), latch()];
  app.server.intercept((_request, _response, serve) => {
    asked.open();
    // Once `released` is open, its promise is settled, so a further request that came through here
    // would be served without another wait.
    void released.opened.then(serve);
  });
  // Not awaited here: the sync can't end before `released` opens, so waiting for it at this point
  // would hang.
  const syncing = app.sync();
  await asked.opened;
  await step();
  released.open();
  return syncing;
}

function textsOf({ state }: SyncApp, title: string) {
  const work = required(state.workspaceTrees.find(({ label }) => label === title));
  return [...editableSelections([work])];
}

/**
 * Recognises the write of the intent file, which marks the point where a sync starts to change the
 * works. Its deletion marks the end of those changes, which the reload test below relies on.
 */
const isWriteOfSync = ({ name, path }: FileCall) =>
  name === "writeText" && path.includes("device-sync-intent");

/** Types into the third line, a letter at each file call from a certain one on. */
function typeAtEachFileCall({ device, store }: SyncApp, isFirst: (call: FileCall) => boolean) {
  // Puts each new letter right behind those typed before: 三 becomes 三a, then 三ab, and after z it
  // starts again at a. The returned object is updated as the calls come in, so read `typed` and
  // `refused` after the sync, not before it.
  const typing = { typed: "", refused: 0 };
  device.faults = (call) => {
    const { typed } = typing;
    // `isFirst` is asked until the first letter has been typed; from then on each file call types.
    // The limit of 200 letters ends the typing, since saving the typed text makes file calls of
    // its own that would lead to yet more letters.
    if ((typed === "" && !isFirst(call)) || typed.length === 200) return undefined;
    const letter = String.fromCharCode("a".charCodeAt(0) + (typed.length % 26));
    const { document, updateDocument } = store.getState();
    // Types nothing while the editor shows a text without the letters so far, for example after
    // the open work has been closed. Such calls don't count as refused.
    if (!document.includes(`三${typed}`)) return undefined;
    updateDocument(document.replace(`三${typed}`, `三${typed}${letter}`));
    // An unchanged document after the update means that the editor didn't take the letter. It is
    // left out of `typed`, so that `typed` holds exactly what the editor accepted.
    if (store.getState().document === document) typing.refused += 1;
    else typing.typed += letter;
    // No fault is returned, so the file call itself goes ahead.
    return undefined;
  };
  return typing;
}

describe("two whole apps", { timeout: 60_000 }, () => {
  test("exchange works, libraries and a model with its key, and merge edits in the editor", async () => {
    const { a, b } = await startSyncApps();
    await a.write("short", "雨夜", "雨。");
    await a.write("long", "灯塔", TEXT);
    const library = { title: "文风", libraryType: "short", skillKind: "style" } as const;
    doneValue(await a.state.createCatalogLibrary({ domain: "skill", ...library }));
    doneValue(await a.state.saveModel(modelConfig("own"), "sk-secret"));
    // The four items are the story, the novel, the library and the model. The key travels with its
    // model and isn't counted apart.
    expect((await a.sync()).progress.title).toBe("已上传 4 项，已下载 0 项");
    expect((await b.sync()).progress.title).toBe("已上传 0 项，已下载 4 项");

    expect(b.titles).toEqual(["雨夜", "灯塔"]);
    expect(b.state).toMatchObject({
      catalogLibraries: { skills: [{ title: "文风" }] },
      credentialConfiguredByModelId: { own: true },
      syncPending: false,
      isSwitchingWorkspace: false,
    });
    // The stored sync configuration may hold the key in sealed form, but neither its plain text
    // nor a field named "secret".
    const stored = await b.device.platform.files.readText("quillmere-v1/config/device-sync.json");
    expect(stored).toContain("sealed:v1:");
    expect(stored).not.toMatch(/sk-secret|"secret"/);

    doneValue(await b.state.selectWorkspaceDocument(openDocument(a)));
    a.state.updateDocument(TEXT.replace("一", "甲"));
    b.state.updateDocument(TEXT.replace("四", "乙"));
    // `a` uploads 甲, `b` merges it with its own 乙 and uploads both, and the second sync of `a`
    // fetches the merged text. With one sync each, `a` would still lack 乙.
    for (const app of [a, b, a]) expect((await app.sync()).issues).toEqual([]);
    expect(b.state.document).toBe(a.state.document);
    // The restarted `b` reads its text from the disk, which shows that the merge was stored and
    // not just put into the editor.
    for (const app of [a, await b.restart()]) {
      expect(app.state.document).toBe("甲\n二\n三\n乙\n");
      const { items } = await app.request({ operation: "status" });
      expect(items.filter(({ dirty }) => dirty)).toEqual([]);
    }
  });

  test("keep what each has added to the same story, novel and library", async () => {
    const { a, b } = await startSyncApps();
    await a.write("short", "雨夜", "雨。");
    await a.write("long", "灯塔", TEXT);
    doneValue(await a.state.createCatalogLibrary(MIXED_MATERIALS));
    for (const app of [a, b]) expect((await app.sync()).issues).toEqual([]);

    const storyAndNovel = ({ state }: SyncApp) =>
      ["雨夜", "灯塔"].map(
        (title) => required(state.workspaceTrees.find(({ label }) => label === title)).projectId,
      );
    // Each app adds a stage, a category and a library entry under its own title, with no sync in
    // between. Both sets of additions therefore start from the same synced state, and neither app
    // knows of the other's.
    for (const [title, app] of Object.entries({ 甲: a, 乙: b })) {
      const { state } = app;
      const [story = "", novel = ""] = storyAndNovel(app);
      const plot = doneValue(await state.loadWorkspacePlotStructure(story, "short"));
      const stage = { type: "create", title, description: "转折" } as const;
      // A change needs the revision it is based on, so each structure is loaded right before it is
      // changed.
      doneValue(await state.mutateWorkspacePlotStructure(story, "short", plot.revision, stage));
      const { revision } = doneValue(await state.loadWorkspaceLongStructure(novel));
      const category = { type: "create-worldbuilding", title, format: "text" } as const;
      doneValue(await state.mutateWorkspaceLongStructure(novel, revision, category));
      const libraryId = required(state.catalogLibraries?.materials[0]).id;
      doneValue(await state.openLibrary({ domain: "material", libraryId, entryId: null }));
      doneValue(await state.manageLibrary({ kind: "create-entry", title, stageId: "other" }));
    }
    for (const app of [a, b, a]) expect((await app.sync()).issues).toEqual([]);
    for (const app of [a, b]) {
      const [story = "", novel = ""] = storyAndNovel(app);
      const holders = [
        doneValue(await app.state.loadWorkspacePlotStructure(story, "short")),
        doneValue(await app.state.loadWorkspaceLongStructure(novel)),
        app.state.catalogLibraries?.materials,
      ];
      // Both titles must be present, but their order is left open, because a merge may put either
      // addition first. The text is one line of JSON, so `.*` can reach from one title to the
      // other.
      for (const holder of holders) expect(JSON.stringify(holder)).toMatch(/"甲".*"乙"|"乙".*"甲"/);
    }
  });

  test("keep what both wrote when one brings back a text that the other has deleted", async () => {
    const { a, b } = await startSyncApps();
    await a.write("long", "灯塔", TEXT);
    for (const app of [a, b]) await app.sync();
    const { projectId } = openDocument(a);
    const { revision, worldbuilding } = doneValue(
      await a.state.loadWorkspaceLongStructure(projectId),
    );
    // Two categories are needed: `a` deletes the first and writes into the second, while `b`
    // writes into the first. Keeping the version of `b` must then not cost `a` its text in the
    // second.
    const [deleted, kept] = worldbuilding.map(({ id }) => id);
    const open = async ({ state }: SyncApp, categoryId: string | undefined) => {
      const selections = [...editableSelections(state.workspaceTrees)];
      const found = selections.find(({ documentId }) => documentId.includes(`${categoryId}:`));
      doneValue(await state.selectWorkspaceDocument(required(found)));
    };
    await open(b, deleted);
    b.state.updateDocument("乙写的。");
    const deletion = { type: "delete-worldbuilding", categoryId: required(deleted) } as const;
    doneValue(await a.state.mutateWorkspaceLongStructure(projectId, revision, deletion));
    await open(a, kept);
    a.state.updateDocument("甲写的。");
    await a.sync();

    // The first sync of `b` reports the clash and settles nothing. Its keys go into the second
    // sync, which adopts the local side for them.
    const keys = (await b.sync()).issues.map(({ key }) => key);
    expect((await b.sync({ adoption: { side: "local", keys } })).issues).toEqual([]);
    await a.sync();
    for (const app of [a, b]) {
      await open(app, deleted);
      expect(app.state.document).toBe("乙写的。");
      await open(app, kept);
      expect(app.state.document).toBe("甲写的。");
    }
  });

  test("a conversation reaches the open chat, and survives an initialisation", async () => {
    const { a, b } = await withPendingDownload();
    const keys = [`long-book:${openDocument(a).projectId}`];
    const { messages } = conversationWithReply();
    a.store.setState({ conversation: { ...a.state.conversation, messages } });
    const received = ({ state }: SyncApp) =>
      allConversationMessages(state.conversation).map(({ id }) => id);
    // The choice of works whose conversations are synced is made on each device. `a` comes first,
    // so that its chat is on the server when `b` syncs.
    for (const app of [a, b]) {
      await app.request({ operation: "configure-conversations", keys });
      expect((await app.sync()).conversations?.issues).toEqual([]);
    }
    expect(received(b)).toEqual(messages.map(({ id }) => id));

    await b.initializeFrom(a);
    // The conversations aren't configured again after the initialisation, so the choice made above
    // has to be enough for the chat to be on both devices.
    for (const app of [b, a]) await app.sync();
    for (const app of [a, b]) expect(received(app)).toEqual(messages.map(({ id }) => id));
  });

  test("a confirmed deletion closes the open work, and its history brings it back", async () => {
    const { a, b } = await withPendingDownload();
    const { projectId } = openDocument(a);
    doneValue(await a.state.deleteWorkspaceProject(projectId, "long"));
    await a.sync();
    const { issues } = await b.sync();
    // The deletion is reported as an issue and the work is still listed on `b`. It goes away when
    // the next sync sends the issue's token back with `item: null`.
    expect(b.titles).toEqual(["灯塔"]);
    const resolutions = issues.map(({ token }) => ({ token, item: null }));
    const { history } = await b.sync({ resolutions });
    expect(b.state).toMatchObject({ activeDocument: null, workspaceTrees: [], phase: "ready" });

    const historyId = history.find(({ canRestore }) => canRestore)?.id ?? "";
    await b.request({ operation: "restore", historyId });
    expect(b.titles).toEqual(["灯塔"]);
  });

  test("an initialisation replaces the works, also when a step of its swap fails once", async () => {
    const { a, b } = await startSyncApps();
    await a.write("long", "灯塔", TEXT);
    await a.sync();
    await b.write("short", "旧作", "旧。");
    let failures = 1;
    // The counter falls at a matching move and at no other call, as the conditions before it fail
    // first. The first match sees 1 > 0 and fails; a second sees 0 > 0 and passes.
    b.device.faults = ({ name, path }) =>
      name === "move" && path === "quillmere-v1/document.md" && failures-- > 0
        ? "fails"
        : undefined;
    expect((await b.initializeFrom(a)).progress.phase).toBe("complete");
    // Shows that the fault was really hit. A counter still at 1 would mean that the swap never
    // made this move, and that the test proved nothing about a failing step.
    expect(failures).toBeLessThan(1);
    expect(b.titles).toEqual(["灯塔"]);
    // The initialisation must also leave `b` knowing that its works match those on the server;
    // otherwise this sync would transfer something.
    expect((await b.sync()).progress.title).toBe("检查完成，没有需要传输的修改");
    expect((await b.restart()).titles).toEqual(["灯塔"]);
  });

  test("text typed during a sync is never overwritten, and the next sync merges it", async () => {
    const { b } = await withPendingDownload();
    const typed = TEXT.replace("四", "乙");
    // While the request is held, the edit is accepted, but a second sync and a new work are turned
    // away. The download was planned for the text before the edit, so the sync reports an issue
    // and leaves the text alone.
    const { issues } = await syncAround(b, async () => {
      b.state.updateDocument(typed);
      await expect(b.sync()).rejects.toThrow("同步正在进行，请稍候。");
      expect(await b.state.createWorkspace({ workspaceType: "short", title: "x" })).toEqual({
        status: "busy",
      });
    });
    expect(issues).toMatchObject([{ message: "正文已发生新修改，请重新同步。" }]);
    expect(b.state).toMatchObject({ document: typed, saveState: "saved" });
    await b.sync();
    expect(b.state.document).toBe("甲\n二\n三\n乙\n");
  });

  describe.each(["short", "script", "long"] as const)(
    "keys typed in a %s work during a sync",
    (type) => {
      // With three types of work this makes nine tests. The title names the work open on `b`; the
      // incoming change is in 灯塔 in all of them, so with 渡口 open the sync writes beside the text
      // being typed.
      test.each([
        ["from the beginning", "灯塔", () => true],
        ["while it writes into that work", "灯塔", isWriteOfSync],
        ["while it writes into another work, and then waits", "渡口", isWriteOfSync],
      ])("reach the text %s", async (_, title, isFirst) => {
        const { a, b } = await startSyncApps();
        await a.write(type, "渡口", TEXT);
        await a.write(type, "灯塔", TEXT);
        for (const app of [a, b]) await app.sync();
        // 灯塔 was written last and is the work open on `a`, so this edit goes there and leaves 渡口
        // as it was.
        a.state.updateDocument(TEXT.replace("一", "甲"));
        await a.sync();

        const { documentId } = openDocument(a);
        // The position of the edited text within its work. The same position is used to open the
        // matching text in the other work and on the other device.
        const at = textsOf(a, "灯塔").findIndex((text) => text.documentId === documentId);
        const open = async (app: SyncApp, work: string) =>
          doneValue(await app.state.selectWorkspaceDocument(required(textsOf(app, work)[at])));
        await open(b, title);
        const typing = typeAtEachFileCall(b, isFirst);
        await b.sync();
        // Typing stops before the flush, so that the file calls of the flush can't add letters
        // after the last save.
        b.device.faults = NO_FAULTS;
        await b.state.flushDocument();
        const { typed, refused } = typing;
        expect(refused).toBe(0);
        // Guards against an empty pass: with just a few letters, the typing would hardly have
        // overlapped the steps of the sync.
        expect(typed.length).toBeGreaterThan(20);
        expect(b.state).toMatchObject({ saveState: "saved", lastError: null });
        expect(b.state.document).toContain(`\n三${typed}\n`);
        // `b` uploads the typed letters, `a` takes them in, and `b` finds no conflict left over.
        for (const app of [b, a, b]) expect((await app.sync()).issues).toEqual([]);
        for (const app of [a, await b.restart()]) {
          await open(app, title);
          expect(app.state.document).toContain(`\n三${typed}\n`);
          await open(app, "灯塔");
          expect(app.state.document).toContain("甲\n");
        }
      });
    },
  );

  test.each([
    ["from the beginning", () => true],
    ["while it writes into that library", isWriteOfSync],
  ])("keys typed into a library during a sync reach it %s", async (_, isFirst) => {
    const { a, b, libraryId } = await withOpenLibrary();
    const entry = { kind: "create-entry", title: "雨夜", stageId: "other" } as const;
    doneValue(await a.state.manageLibrary(entry));
    await a.sync();

    let typed = "";
    b.device.faults = (call) => {
      if ((typed === "" && !isFirst(call)) || typed.length === 50) return undefined;
      typed += "字";
      // Appends to the draft that the editor shows, not to `typed`. If the sync put back an older
      // draft, the missing characters would stay missing and the comparison below would fail.
      b.state.updateLibraryDocument(`${b.state.libraryDraft}字`);
      return undefined;
    };
    await b.sync();
    b.device.faults = NO_FAULTS;
    expect(b.state.libraryDraft).toBe(typed);
    for (const app of [b, a, b]) expect((await app.sync()).issues).toEqual([]);
    doneValue(await a.state.openLibrary({ domain: "material", libraryId, entryId: null }));
    expect(a.state.libraryDraft).toBe(typed);
    expect(b.state.catalogLibraries?.materials[0]?.entries).toMatchObject([{ title: "雨夜" }]);
  });

  test("keys typed while a sync removes the open library are there at the next start", async () => {
    const { a, b, libraryId } = await withOpenLibrary();
    doneValue(await a.state.manageLibrary({ kind: "delete-library" }));
    await a.sync();

    let typed = "";
    b.device.faults = (call) => {
      // Stops as soon as the library is closed, because there is then no draft to type into.
      // `typed` thus ends with the last character that was typed while the library was still open.
      if ((typed === "" && !isWriteOfSync(call)) || !b.state.libraryWorkspace) return undefined;
      typed += "字";
      b.state.updateLibraryDocument(typed);
      return undefined;
    };
    const keys = [`material-library:${libraryId}`];
    // Adopting the remote side accepts the deletion by `a`, although `b` is typing in that
    // library.
    await b.sync({ adoption: { side: "remote", keys } });
    b.device.faults = NO_FAULTS;
    expect(b.state.libraryWorkspace).toBeNull();
    expect(b.state.lastError?.message).toContain("下次打开应用时会另存为新作品");
    expect(typed).not.toBe("");
    // The library is gone, so its text can't go back there. The next start stores it as a work of
    // its own and opens it.
    expect((await b.restart()).state.document).toBe(typed);
  });

  test.each([
    ["removes the open work", NO_FAULTS],
    ["gets stuck in the open work", FULL_DISK],
  ])("keys typed while a sync %s are there at the next start", async (_, disk) => {
    const { a, b } = await withPendingDownload();
    // In the first case the remote side is a deletion. In the second the work still exists, and
    // the waiting first line is what the sync tries to write to the full disk.
    if (disk === NO_FAULTS) {
      doneValue(await a.state.deleteWorkspaceProject(openDocument(a).projectId, "long"));
      await a.sync();
    }
    const typing = typeAtEachFileCall(b, isWriteOfSync);
    // Wraps the typing hook, so that a letter is typed before the call's own outcome is decided.
    // Faults are limited to `.md` paths, which leaves the intent file and other records writable.
    const type = b.device.faults;
    b.device.faults = (call) => {
      type(call);
      return call.path.includes(".md") ? disk(call) : undefined;
    };
    // Read before the sync, since the removal closes the open document and `openDocument` would
    // then throw.
    const keys = [`long-book:${openDocument(b).projectId}`];
    // The sync on the full disk may reject. What counts here is that the typed text survives, so
    // the outcome of the sync itself is ignored.
    await b.sync({ adoption: { side: "remote", keys } }).catch(() => {});
    b.device.faults = NO_FAULTS;
    expect(typing.typed).not.toBe("");
    expect(b.state).toMatchObject({ saveState: "saved", isOpenDocumentMoving: false });
    const next = await b.restart();
    const texts: string[] = [];
    // The recovered work can hold several texts, so each is opened and the typed letters may be in
    // any of them.
    for (const text of textsOf(next, "找回的文字：第一章")) {
      doneValue(await next.state.selectWorkspaceDocument(text));
      texts.push(next.state.document);
    }
    expect(texts.join()).toContain(`三${typing.typed}\n`);
  });

  test("text that cannot be saved stays in the editor", async () => {
    const { b } = await withPendingDownload();
    const { documentPath } = openDocument(b);
    const { issues } = await syncAround(b, () => {
      b.state.updateDocument("仅此一份");
      // Set after the edit and while the request is held, so the sync has already begun when the
      // document can no longer be saved.
      b.device.faults = (call) => (call.path.includes(documentPath) ? FULL_DISK(call) : undefined);
    });
    expect(issues).toMatchObject([{ reason: "failed" }]);
    const kept = { document: "仅此一份", saveState: "error", isSwitchingWorkspace: false };
    expect(b.state).toMatchObject(kept);
    // A new sync first has to save the open text. That fails on the same full disk, so the sync
    // rejects and the editor keeps the text.
    await expect(b.sync()).rejects.toThrow("无法写入本地工作区文件。");
    expect(b.state).toMatchObject({ ...kept, syncPending: false });
  });

  test("a sync waits for a run, and its writes for an answer that is being stored", async () => {
    const { b } = await withPendingDownload();
    // An active run stops the sync before it begins, so the request rejects. A question whose
    // answer is being stored lets the sync start, but its write is refused and comes back as an
    // issue, with the text of `b` unchanged.
    b.store.setState({ activeRunId: "run" });
    await expect(b.sync()).rejects.toThrow(BUSY);
    b.store.setState({ activeRunId: null, agentQuestionActionIds: ["question"] });
    expect((await b.sync()).issues).toMatchObject([{ message: BUSY }]);
    expect(b.state).toMatchObject({ document: TEXT, isSwitchingWorkspace: false });
  });

  test("a stuck write that the next sync finishes reaches the editor", async () => {
    const { b } = await withPendingDownload();
    const { documentPath } = openDocument(b);
    b.device.faults = (call) => (call.path.includes(documentPath) ? FULL_DISK(call) : undefined);
    await expect(b.sync()).rejects.toThrow("「灯塔」上次同步写入未完成");
    // The file may hold a half-finished sync write, so the editor refuses the edit: the document
    // stays at TEXT and the error tells the author that editing is paused.
    b.state.updateDocument("无处可存");
    expect(b.state.document).toBe(TEXT);
    expect(b.state.lastError?.message).toContain("已暂停编辑");
    b.device.faults = NO_FAULTS;
    // This changes the open conversation while the write is stuck. The reload after the next sync
    // has to bring in the new text without undoing that choice of model.
    doneValue(await b.state.saveModel(modelConfig("model"), "key")); // the open chat takes it
    expect(b.state.conversation.selectedModelId).toBe("model");
    expect((await b.sync()).issues).toEqual([]);
    expect(b.state.document).toBe(TEXT.replace("一", "甲"));
    expect(b.state.conversation.selectedModelId).toBe("model");
  });

  test("a library with a stuck write takes no text until the next sync has finished it", async () => {
    const { a, b } = await withOpenLibrary();
    a.state.updateLibraryDocument("甲");
    await a.sync();
    // Fails the calls on the library's files that a full disk would fail, and types right at that
    // moment. This text arrives before the library is known to be stuck, unlike the one typed
    // after the rejection.
    b.device.faults = (call) => {
      if (!call.path.includes("/materials/") || !FULL_DISK(call)) return undefined;
      b.state.updateLibraryDocument("写入时输入");
      return "fails";
    };
    await expect(b.sync()).rejects.toThrow("上次同步写入未完成");
    b.state.updateLibraryDocument("无处可存");
    b.device.faults = NO_FAULTS;
    await b.sync();
    // The draft must be exactly 甲 before 乙 is added. Neither of the two texts typed around the
    // failure may have ended up in it.
    b.state.updateLibraryDocument(`${b.state.libraryDraft}乙`);
    expect(b.state.libraryDraft).toBe("甲乙");
    // The text typed during the write isn't lost either: the restart finds it as a recovered work,
    // the sole one listed.
    const { workspaceTrees } = (await b.restart()).state;
    expect(workspaceTrees.map(({ label }) => label)).toEqual([
      expect.stringContaining("找回的文字"),
    ]);
  });

  test("a library's interrupted change is finished before it is uploaded", async () => {
    const { a, b } = await startSyncApps();
    doneValue(await a.state.createCatalogLibrary(MIXED_MATERIALS));
    const libraryId = required(a.state.catalogLibraries?.materials[0]).id;
    doneValue(await a.state.openLibrary({ domain: "material", libraryId, entryId: null }));
    a.device.faults = (call) =>
      call.path.includes("quillmere.json") ? FULL_DISK(call) : undefined;
    // The full disk interrupts this change, so its result isn't unwrapped with `doneValue`. The
    // sync of `a` must complete the entry first, or `b` would receive a library without it.
    await a.state.manageLibrary({ kind: "create-entry", title: "雨夜", stageId: "other" });
    a.device.faults = NO_FAULTS;
    for (const app of [a, b]) await app.sync();
    expect(b.state.catalogLibraries?.materials[0]?.entries).toMatchObject([{ title: "雨夜" }]);
  });

  test("when the reload fails, the old text cannot be edited further", async () => {
    const { b } = await withPendingDownload();
    const open = b.state.activeDocument;
    const failing = failingReads(/\.md$/);
    let isWritten = false;
    b.device.faults = (call) => {
      // Stays true from the deletion of the intent file on. The sync's writes are finished by
      // then, so the failing `.md` reads hit the reload of the editor and not the sync itself.
      isWritten ||= call.name === "delete" && call.path.endsWith("device-sync-intent.json");
      return isWritten ? failing(call) : undefined;
    };
    await expect(b.sync()).rejects.toThrow("无法读取本地工作区文件。");
    expect(b.state).toMatchObject({ phase: "error", isSwitchingWorkspace: false });
    b.device.faults = NO_FAULTS;
    await b.start();
    if (open) await b.state.selectWorkspaceDocument(open);
    // After a new start with a working disk the downloaded line is there: the failed reload cost
    // the view, not the written text.
    expect(b.state.document).toBe(TEXT.replace("一", "甲"));
  });

  test("a synced model that outgrows the limits is not published as deleted", async () => {
    const { a, b } = await startSyncApps();
    await a.write("short", "雨夜", "雨。");
    doneValue(await a.state.saveModel(modelConfig("own"), "sk-short"));
    // A key of 1025 characters is over the limit. This model was never on the server, so leaving
    // it out raises no issue, whereas the same growth of the synced `own` is reported below.
    doneValue(await a.state.saveModel(modelConfig("never-synced"), "k".repeat(1025)));
    expect((await a.sync()).issues).toEqual([]);
    await b.sync();
    doneValue(await a.state.saveModel(modelConfig("own"), "k".repeat(1025)));
    expect((await a.sync()).issues).toMatchObject([{ key: "model-config:own" }]);
    // `b` sees no deletion, because the model that `a` could not upload was not taken for a
    // removed one.
    expect((await b.sync()).issues).toEqual([]);
  });
});
