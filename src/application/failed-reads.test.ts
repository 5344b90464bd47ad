/*
 * Runs the composed app on a simulated device whose calls can be made to fail, and checks that
 * typed text, titles and the selection outlive the failure. The tests share `device` and `store`,
 * which `restart` replaces together, so state is read through `app()` at the moment it is needed.
 * A typical test creates works, types, restarts with a fault plan, lifts the faults and restarts
 * again to see what really reached the disk. Faults belong to the current device, and a `restart`
 * without an argument clears them.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { DEFAULT_DOCUMENT } from "@/domain/workspace/default-document";
import { FIRST_IMPORT_DIGEST_FILE_NAME } from "@/storage/workspace/legacy/root-files";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { doneValue } from "../../tests/support/apps/outcome";
import {
  type FaultPlan,
  FaultyDevice,
  failingReads,
  NO_FAULTS,
} from "../../tests/support/disk/faulty-device";
import { modelConfig } from "../../tests/support/models/configs";
import { storageOn, textsIn } from "../../tests/support/storage/files";
import { appStorageOn } from "../../tests/support/storage/workspace";
import { composeApp } from "./compose";
import type { AppStore } from "./store";

/**
 * Not anchored, so folders whose names merely end in "books", such as `long-books/`, match as
 * well.
 */
const WORK_TEXTS = /books\/.*\.md/;
const WORK_CONVERSATION = /books\/.*conversation\.json/;

let device: FaultyDevice;
let store: AppStore;
const app = () => store.getState();
const titles = () => app().workspaceTrees.map(({ label }) => label);

beforeEach(async () => {
  // Must come before `restart`, which clears the fake timers and composes an app whose delayed
  // work has to run on them.
  vi.useFakeTimers();
  device = new FaultyDevice();
  await restart();
});
afterEach(() => void vi.useRealTimers());

describe("text typed at the root, which shows because the only work could not be read,", () => {
  test("never overwrites a document of that work", async () => {
    await create("short", "雨夜");
    const [first] = editableSelections(app().workspaceTrees); // the one that a fallback selects
    if (first) await app().selectWorkspaceDocument(first);
    await type("正文");
    await restart(failingReads(WORK_TEXTS));
    expect(app().activeDocument).toBeNull();
    // Lifted without a restart, so the app still shows the root although the work is readable
    // again.
    device.faults = NO_FAULTS;
    await app().createWorkspace({ workspaceType: "short", title: "第二部" });
    await type("首页");
    await restart();
    expect(await allTexts()).toContain("正文");
  });

  test("is imported under a fresh id when there is an earlier import", async () => {
    await type("第一稿");
    // Turns the root text into a work. The next start then hides that work, so the second draft is
    // typed at the root while an import already exists.
    await restart();
    await restart(failingReads(WORK_TEXTS));
    expect(app()).toMatchObject({ activeDocument: null, document: DEFAULT_DOCUMENT });
    device.faults = NO_FAULTS;
    await type("第二稿");
    await restart();
    // One more start shows that the import is not repeated: there are still two works, not three.
    await restart();
    expect(titles()).toEqual(["旧版文稿", "旧版文稿"]);
    expect(await allTexts()).toEqual(["第一稿", "第二稿"]);
  });
});

// With 1, only the first matching read fails and a later attempt can succeed; with infinity, they
// fail until the plan is lifted.
describe.each([1, Number.POSITIVE_INFINITY])(
  "when %d reads fail in the reload after a rename",
  (times) => {
    test.each([
      ["the open document", /books\/.*intro\.body\.md/],
      ["its conversation", WORK_CONVERSATION],
      ["its manifest", /books\/book_(?!legacy).*quillmere\.json/],
      ["its transactions", /\/books\/.*transactions/],
      ["another work's index", /index\.json/],
    ])("of %s, the selection and the drawer stay", async (_, files) => {
      await create("long", "灯塔");
      await create("script", "剧本");
      const { projectId } = await create("short", "雨夜");
      await create("script", "续集");
      // The drawer does not follow the order of creation. 灯塔, 剧本, 雨夜, 续集 are listed as 剧本, 雨夜, 续集,
      // 灯塔, so the second tree is the story to be renamed.
      const [, story] = app().workspaceTrees;
      const intro = [...editableSelections(story ? [story] : [])].find(
        ({ title }) => title === "导语",
      );
      if (!intro) throw new Error("A new story has an introduction.");
      await app().selectWorkspaceDocument(intro);

      // Built once, outside the plan below, so that its count of failures carries over from call
      // to call.
      const failing = failingReads(files, times);
      let isRenamed = false;
      device.faults = (call) => {
        // Once this move is seen the flag stays set. Earlier calls do not reach `failing`, so a
        // single allowed failure is not used up before the rename is on disk.
        isRenamed ||= call.name === "move" && call.path.endsWith("catalog-registry.json.bak");
        return isRenamed ? failing(call) : undefined;
      };
      await app().renameWorkspaceProject(projectId, "short", "晴天");
      device.faults = NO_FAULTS;
      expect(app()).toMatchObject({ phase: "ready", activeDocument: intro });
      // Either title will do here, because the reload that would show the new one may have failed.
      // After the restart only the new title passes.
      expect(titles()).toEqual(["剧本", expect.stringMatching(/雨夜|晴天/), "续集", "灯塔"]);
      await type("还在");

      await restart();
      expect(app()).toMatchObject({ activeDocument: intro, document: "还在" });
      expect(titles()).toEqual(["剧本", "晴天", "续集", "灯塔"]);
    });
  },
);

test("a failed read of the empty root conversation makes no work of it", async () => {
  const { projectId } = await create("short", "雨夜");
  const failing = failingReads(/v1\/conversation\.json/, 1);
  // Only `readText` calls are passed on, so another kind of call on the same path cannot use up
  // the one failure.
  device.faults = (call) => (call.name === "readText" ? failing(call) : undefined);
  await app().renameWorkspaceProject(projectId, "short", "晴天");
  expect(titles()).toEqual(["晴天"]);
});

describe("text that was unsaved when the app left", () => {
  beforeEach(async () => {
    await create("short", "雨夜");
    await create("long", "灯塔");
    // Calls `updateDocument` and not `type`: the clock stands still, so no delayed save runs
    // before the app goes to the background.
    app().updateDocument("灯亮了");
    device.platform.lifecycle.become("background");
  });

  test("goes back into its own document when another one opens", async () => {
    await restart(failingReads(/long-books\/.*\.md/, 1));
    expect(app().activeDocument?.workspaceType).toBe("short");
    expect(await allTexts()).toContain("灯亮了");
  });

  test("is not overwritten after a start that failed to read the journal", async () => {
    // Repeats the steps of `restart` by hand, because the spy has to sit on the new device before
    // the app is composed and reads its notes.
    vi.clearAllTimers();
    device = device.restarted();
    vi.spyOn(device.platform.notes, "read").mockImplementationOnce(() => {
      throw new Error("The device failed.");
    });
    store = composeApp(device.platform);
    await app().initialize();
    expect(app().document).not.toBe("灯亮了");
    await create("script", "剧本");
    app().updateDocument("开场");
    // Unsaved text goes through `journalAndFlush` here, while the journal's earlier text is still
    // unread. Both texts must come out of the next start.
    await app().flushPending();
    await restart();
    expect(await allTexts()).toEqual(expect.arrayContaining(["开场", "灯亮了"]));
  });

  test("waits for the next start while its document cannot be read", async () => {
    // No count is given, so the chapter stays unreadable for this whole start; the second start
    // has no faults and must still find the text.
    await restart(failingReads(/long-books\/.*\.md/));
    await restart();
    expect(await allTexts()).toContain("灯亮了");
  });
});

test("a deleted work does not stay editable when the reload fails", async () => {
  await create("short", "雨夜");
  const { projectId } = await create("short", "第二部");
  // Set before the deletion, so that the work is removed but the texts cannot be read when the
  // workspace is shown again.
  device.faults = failingReads(/\.md$/);
  await app().deleteWorkspaceProject(projectId, "short");
  expect(app().phase).toBe("error");

  device.faults = NO_FAULTS;
  // Starts the same store again instead of restarting the device, as a way out of the error phase.
  await app().initialize();
  await type("还能写");
  await create("short", "第三部");
  expect(titles()).toEqual(["雨夜", "第三部"]);
});

test.each<[string, FaultPlan]>([
  ["was written", NO_FAULTS],
  [
    "cannot be written",
    ({ path, isRead }) => (!isRead && /completed/.test(path) ? "fails" : undefined),
  ],
])("an imported text stays deleted when the import marker %s", async (_, faults) => {
  await type("删掉的字");
  // The same plan is used for both starts, so in the second case the marker is still unwritten
  // when the deleted text could be imported again.
  await restart(faults);
  doneValue(await app().deleteWorkspaceProject("book_legacy", "short"));
  expect(app()).toMatchObject({ workspaceTrees: [], document: DEFAULT_DOCUMENT });
  // One character more than the default makes this a text of the author's, which the next start
  // imports. A single result then proves that the deleted text did not return.
  await type(`${app().document}新`);
  await restart(faults);
  expect(await allTexts()).toEqual([`${DEFAULT_DOCUMENT}新`]);
});

test("a model that is selected while no work is open creates no work", async () => {
  doneValue(await app().saveModel(modelConfig("mine"), "sk-mine"));
  await restart();
  expect(titles()).toEqual([]);
  const { projectId } = await create("short", "雨夜");
  expect(titles()).toEqual(["雨夜"]);
  doneValue(await app().deleteWorkspaceProject(projectId, "short"));
  await restart();
  // The work is gone, so the selected model has to come from the conversation at the root.
  expect(app()).toMatchObject({ workspaceTrees: [], conversation: { selectedModelId: "mine" } });
  await type("首页");
  await restart();
  expect(await allTexts()).toEqual(["首页"]);
});

describe("the root text", () => {
  // Reads the stored files directly, and so also finds copies that no document in the drawer
  // shows.
  const storedTexts = async () => Object.values(await textsIn(storageOn(device.platform).backend));

  beforeEach(async () => {
    await type("第一稿");
    await restart();
    await type("第一稿，改过");
  });

  test("leaves the disk with the work that it became", async () => {
    doneValue(await app().deleteWorkspaceProject("book_legacy", "short"));
    // The edited text begins with 第一稿 too, so this one search finds a leftover of either draft.
    expect((await storedTexts()).join()).not.toContain("第一稿");
  });

  test.each<[string, () => Promise<unknown>]>([
    ["the work cannot be read", () => restart(failingReads(WORK_CONVERSATION, 1))],
    ["the work is deleted", () => app().deleteWorkspaceProject("book_legacy", "short")],
  ])("that an earlier version changed after the import is kept when %s", async (_, discard) => {
    const { backend } = storageOn(device.platform);
    // With the digest gone, nothing records which root text was imported. The write below bypasses
    // the app, which therefore has not seen the new root text.
    await backend.delete(FIRST_IMPORT_DIGEST_FILE_NAME);
    await backend.write("document.md", "只在首页的字");
    await discard();
    await type("新的字");
    expect(await storedTexts()).toContain("只在首页的字");
  });
});

describe("a novel's index", () => {
  test("that someone else has written is not overwritten by the next save", async () => {
    const { projectId } = await create("long", "灯塔");
    await type("雨");
    await type("雨停");
    // A second access to the same disk, beside the running app, whose own knowledge of the index
    // is out of date after the mutation.
    const { changes } = appStorageOn(device.platform);
    const { revision } = await changes.loadLongStructure(projectId);
    const category = { type: "create-worldbuilding", title: "海图", format: "text" } as const;
    await changes.mutateLongStructure(projectId, revision, category);
    await type(""); // an emptied chapter changes the index
    const { worldbuilding } = await changes.loadLongStructure(projectId);
    expect(worldbuilding.map(({ title }) => title)).toContain("海图");
  });

  test("takes its pending times before the structure is shown, not while it is edited", async () => {
    const { projectId } = await create("long", "灯塔");
    await type("雨");
    await vi.advanceTimersByTimeAsync(60_000);
    const older = doneValue(await app().loadWorkspaceLongStructure(projectId));
    await type("雨停");
    const { revision } = doneValue(await app().loadWorkspaceLongStructure(projectId));
    // The new revision shows that the typing reached the index before the structure was handed
    // out.
    expect(revision).not.toBe(older.revision);
    // Time passes while the structure is on show. An index write in this span would outdate
    // `revision`, and the mutation below would not be done.
    await vi.advanceTimersByTimeAsync(10_000);
    const category = { type: "create-worldbuilding", title: "海图", format: "text" } as const;
    doneValue(await app().mutateWorkspaceLongStructure(projectId, revision, category));
  });
});

async function restart(faults = NO_FAULTS): Promise<void> {
  // Drops the old app's delayed saves, as a real exit would. The faults are set before
  // `initialize`, so they already apply to the first reads of the start.
  vi.clearAllTimers();
  device = device.restarted();
  device.faults = faults;
  store = composeApp(device.platform);
  await app().initialize();
}

async function create(workspaceType: WorkspaceType, title: string) {
  doneValue(await app().createWorkspace({ workspaceType, title }));
  return { projectId: app().activeDocument?.projectId ?? "" };
}

async function type(text: string): Promise<void> {
  app().updateDocument(text);
  // Long enough for the delayed save to run; a `restart` straight afterwards would otherwise
  // discard it with the timers.
  await vi.advanceTimersByTimeAsync(500);
}

/** Opens every document in the drawer, and gives those that are not empty. */
async function allTexts(): Promise<readonly string[]> {
  const texts: string[] = [];
  // Follows the order of the drawer, which some expectations rely on, and leaves the last document
  // open.
  for (const selection of editableSelections(app().workspaceTrees)) {
    doneValue(await app().selectWorkspaceDocument(selection));
    if (app().document !== "") texts.push(app().document);
  }
  return texts;
}
