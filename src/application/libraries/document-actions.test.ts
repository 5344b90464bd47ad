/*
 * Runs the library editor's actions in a started app, with faults injected into its file
 * operations. The tests type into the draft, make saves fail or overlap with more typing, and
 * compare the app's state with what the storage holds. They show that text is kept through failed
 * saves, restarts and switches between library and work, and that manual changes reach both the
 * editor and the catalog.
 */
import { describe, expect, test } from "vitest";
import { failDisk, hookedFiles } from "../../../tests/support/apps/agent";
import { openLibraryOf, startLibraryApp, storedLibrary } from "../../../tests/support/apps/library";
import { doneValue } from "../../../tests/support/apps/outcome";
import { required } from "../../../tests/support/required";
import { STYLE_SKILLS } from "../../../tests/support/storage/libraries";

/**
 * Only these calls fail, so reading keeps working and a test meets failed saves alone.
 */
const WRITES = new Set(["writeText", "move"]);

async function startWithFaults() {
  const { hooks, device } = hookedFiles();
  const started = await startLibraryApp({ device });
  // Without a pattern every write fails. A move is judged by the path it starts from.
  const failWrites = (path: RegExp = /./) => {
    hooks.before = (method, from) => WRITES.has(method) && path.test(from) && failDisk();
  };
  const repair = () => {
    hooks.before = () => {};
  };
  return { ...started, hooks, failWrites, repair };
}

describe("typing", () => {
  test("is saved by itself, with what is typed during the write", async () => {
    const { app, entry, hooks, repair } = await startWithFaults();
    hooks.before = (method) => {
      if (method !== "writeText") return;
      // The hook removes itself before typing, so it acts on the first write only. 一二 is then
      // typed while 一 is being written, and "saved" may appear only once the longer text is
      // stored.
      repair();
      app.state.updateLibraryDocument("一二");
    };
    app.state.updateLibraryDocument("一");
    expect(app.state.librarySaveState).toBe("unsaved");
    await app.until((state) => state.librarySaveState === "saved");
    expect((await storedLibrary(app, entry)).document.content).toBe("一二");
  });

  test("survives a kill right after leaving the app, also with auto-save off", async () => {
    const { app, entry } = await startLibraryApp();
    await app.state.updatePreferences({ autoSave: false });
    app.state.updateLibraryDocument("最后一句");
    // Not awaited before the restart: the text has to survive although the app never waited for
    // the flush to end. The promise is awaited last, so that nothing runs on after the test.
    const leaving = app.state.flushPending();
    const restarted = await app.restart();
    expect((await storedLibrary(restarted, entry)).document.content).toBe("最后一句");
    await leaving;
  });

  test("is saved once auto-save is switched on again", async () => {
    const { app, entry } = await startLibraryApp();
    // Typed while auto-save is off, the text has no save under way; switching the preference back
    // must start one without further typing.
    await app.state.updatePreferences({ autoSave: false });
    app.state.updateLibraryDocument("最后一句");
    await app.state.updatePreferences({ autoSave: true });
    await app.until((state) => state.librarySaveState === "saved");
    expect((await storedLibrary(app, entry)).document.content).toBe("最后一句");
  });

  test("that can't be saved keeps its library open against everything, until a retry", async () => {
    const { app, entry, overview, failWrites, repair } = await startWithFaults();
    app.state.updateLibraryDocument("新文");
    failWrites(/catalog-projects/);
    // Each of these actions has to save the draft before it goes on. As that save fails, none may
    // replace the library, and the draft and its error stay visible.
    for (const attempt of [
      () => app.state.openLibrary(overview),
      () => app.state.openLibrary(entry),
      () => app.state.closeLibrary(),
      () => app.state.manageLibrary({ kind: "delete-entry" }),
      () => app.state.selectWorkspaceDocument(app.open),
      () => app.state.createWorkspace({ workspaceType: "short", title: "另一部" }),
      () => app.state.createCatalogLibrary(STYLE_SKILLS),
      () => app.state.sendLibraryPrompt("整理"),
    ]) {
      expect((await attempt()).status).toBe("failed");
      expect(app.state).toMatchObject({ libraryDraft: "新文", librarySaveState: "error" });
    }
    repair();
    // The same action that failed before now saves the draft first and then leaves the library.
    doneValue(await app.state.selectWorkspaceDocument(app.open));
    expect(app.state.libraryWorkspace).toBeNull();
    expect(await storedLibrary(app, entry)).toMatchObject({
      document: { content: "新文" },
      conversation: { messages: [] },
    });
  });

  test("in the work is saved before a library takes its place, even while that loads", async () => {
    const { app, entry, hooks, repair } = await startWithFaults();
    doneValue(await app.state.closeLibrary());
    // With auto-save off, only the opening itself can save what is typed here.
    await app.state.updatePreferences({ autoSave: false });
    // Types into the work while the library is being read, after the first save of the work.
    // Opening must therefore save once more before it shows the library.
    hooks.before = (_, path) => {
      if (!path.includes("catalog-projects")) return;
      repair();
      app.state.updateDocument("最后一句");
    };
    doneValue(await app.state.openLibrary(entry));
    expect(await app.storedText()).toBe("最后一句");
    expect((await app.state.sendPrompt("写吧")).status).toBe("busy");
  });

  test("is refused in a built-in library", async () => {
    const { app } = await startLibraryApp();
    doneValue(await app.state.createCatalogLibrary({ ...STYLE_SKILLS, isBuiltin: true }));
    const libraryId = required(app.state.catalogLibraries?.skills[0]).id;
    doneValue(await app.state.openLibrary({ domain: "skill", libraryId, entryId: null }));
    app.state.updateLibraryDocument("改");
    expect(app.state).toMatchObject({ libraryDraft: "", librarySaveState: "saved" });
  });
});

test("changes by hand show their result in the editor and in the catalog", async () => {
  const { app, overview } = await startLibraryApp();
  const titles = () => app.state.catalogLibraries?.materials[0]?.entries.map(({ title }) => title);
  // Still unsaved when the rename starts, so the rename has to save it first and keep it under the
  // new title.
  app.state.updateLibraryDocument("未存");
  doneValue(await app.state.manageLibrary({ kind: "rename-entry", title: "雪夜" }));
  expect(openLibraryOf(app).document).toMatchObject({ title: "雪夜", content: "未存" });
  expect(titles()).toEqual(["雪夜"]);

  doneValue(await app.state.manageLibrary({ kind: "delete-entry" }));
  // Deleting the open entry leads to the overview of its library, which stays open.
  expect(openLibraryOf(app).document.selection).toEqual(overview);
  const { domain, libraryId } = overview;
  doneValue(await app.state.saveCatalogOverview({ domain, libraryId, content: "介绍" }));
  expect(app.state.libraryDraft).toBe("介绍");

  doneValue(await app.state.manageLibrary({ kind: "delete-library" }));
  expect(app.state).toMatchObject({ libraryWorkspace: null, catalogLibraries: { materials: [] } });
});

test("a header is written into the draft that the dialog saw, and stays there if its save fails", async () => {
  const { app, entry, failWrites, repair } = await startWithFaults();
  const metadata = { name: "雨", description: "开头用" };
  // The draft is 旧文, not 别的, so nothing is written.
  expect(await app.state.saveLibraryMetadata(entry, "别的", metadata)).toEqual({
    saved: false,
    message: "文本已经变化，请重新打开说明编辑。",
  });

  failWrites();
  const failed = await app.state.saveLibraryMetadata(entry, "旧文", metadata);
  // The header is already in the draft when the save fails, and the result returns that text so
  // the dialog can try again from it.
  expect(failed).toMatchObject({ saved: false, content: app.state.libraryDraft });
  repair();
  // The retry has to pass the draft with its header, as 旧文 no longer matches. The header is then
  // replaced, not added a second time.
  const { saved } = await app.state.saveLibraryMetadata(entry, app.state.libraryDraft, metadata);
  expect(saved).toBe(true);
  expect((await storedLibrary(app, entry)).document.content).toBe(
    '---\nname: "雨"\ndescription: "开头用"\n---\n\n旧文',
  );
});

test("a failed switch of the web search or the session puts the old one back", async () => {
  const { app, failWrites } = await startWithFaults();
  app.store.setState({ webSearchUsable: true });
  const { conversation } = openLibraryOf(app);
  // Only conversation files fail, so the document's own saves are unaffected.
  failWrites(/conversation/);
  expect((await app.state.selectLibraryWebSearch(true)).status).toBe("failed");
  expect((await app.state.newLibraryConversation()).status).toBe("failed");
  // Compares identity: the very conversation from before the switches is shown again, not a
  // similar copy.
  expect(openLibraryOf(app).conversation).toBe(conversation);
  expect(app.state.conversationSaveState).toBe("saved");
});
