import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { MemoryDisk } from "@/platform/memory/files";
import { type MemoryPlatform, memoryPlatform } from "@/platform/memory/platform";
import { doneValue } from "../../tests/support/apps/outcome";
import { DiskWrites } from "../../tests/support/disk/disk-writes";
import { composeApp } from "./compose";
import type { AppStore } from "./store";

let disk: MemoryDisk;
let device: MemoryPlatform;
let writes: DiskWrites;

beforeEach(() => {
  vi.useFakeTimers();
  disk = new MemoryDisk();
  device = memoryPlatform({ disk });
  writes = new DiskWrites();
});
afterEach(() => void vi.useRealTimers());

describe("the start", () => {
  test("is one for all who ask, and none once the app is ready", async () => {
    const claimWorkspace = vi.spyOn(device, "claimWorkspace");
    const app = composeApp(device);
    await Promise.all([app.getState().initialize(), app.getState().initialize()]);
    await app.getState().initialize();
    expect(claimWorkspace).toHaveBeenCalledTimes(1);
    expect(app.getState().phase).toBe("ready");
  });

  test("reports why it failed, and works once the reason is gone", async () => {
    const other = memoryPlatform({ disk });
    await other.claimWorkspace();
    const app = composeApp(device);
    await app.getState().initialize();
    expect(app.getState()).toMatchObject({ phase: "error", lastError: { code: "busy" } });

    writes.failEvery = true;
    const restarted = composeApp(writes.over(memoryPlatform({ disk: disk.afterPowerCut() })));
    await restarted.getState().initialize();
    writes.failEvery = false;
    expect(restarted.getState().lastError?.message).toBe(
      "无法写入本地工作区文件。请检查存储空间。",
    );
    await restarted.getState().initialize();
    expect(restarted.getState()).toMatchObject({ phase: "ready", lastError: null });
  });

  test("goes on when a conversation's model is gone and the new one can't be saved", async () => {
    const app = await openApp("short");
    const { conversation } = app.getState();
    app.setState({ conversation: { ...conversation, selectedModelId: "gone" } });
    await app.getState().flushPending();

    writes.failEvery = true;
    const restarted = composeApp(writes.over(memoryPlatform({ disk: disk.afterPowerCut() })));
    await restarted.getState().initialize();
    expect(restarted.getState()).toMatchObject({
      phase: "ready",
      conversation: { selectedModelId: conversation.selectedModelId },
      recoveryWarnings: [{ message: expect.stringContaining("已临时改用可用模型") }],
    });
  });
});

describe("saving what is typed", () => {
  let app: AppStore;
  const type = (text: string) => app.getState().updateDocument(text);
  const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

  beforeEach(async () => {
    app = await openApp("short");
    writes.texts.length = 0;
  });

  test("waits for a pause, and no longer than two seconds", async () => {
    type("他");
    await wait(300);
    type("他推");
    await wait(300);
    type("他推开");
    await wait(499);
    expect(writes.texts).toEqual([]);
    await wait(1);
    expect(writes.texts).toEqual(["他推开"]);

    for (let keys = 1; keys <= 8; keys += 1) {
      type("门".repeat(keys));
      await wait(300);
    }
    expect(writes.texts).toEqual(["他推开", "门".repeat(7)]);
  });

  test("also saves what is typed during a write, and what comes after a failed one", async () => {
    writes.hold();
    type("一");
    await wait(500);
    type("一二");
    writes.release();
    await wait(0);
    expect(writes.texts).toEqual(["一", "一二"]);
    expect(app.getState().saveState).toBe("saved");

    writes.hold();
    writes.failNext = "writeText";
    type("一二三");
    await wait(500);
    type("一二三四");
    writes.release();
    await wait(0);
    expect(writes.texts.at(-1)).toBe("一二三四");
    expect(app.getState()).toMatchObject({ saveState: "saved", lastError: null });
  });

  test("reports a failed write, and the next change saves all", async () => {
    writes.failNext = "writeText";
    type("一");
    await wait(500);
    expect(app.getState().saveState).toBe("error");
    expect(app.getState().lastError?.code).toBe("storage");
    type("一二");
    await wait(500);
    expect(writes.texts.at(-1)).toBe("一二");
  });

  test("happens at once when the app leaves the foreground, also when it is off", async () => {
    await app.getState().updatePreferences({ autoSave: false });
    type("没有自动保存");
    await wait(5000);
    expect(writes.texts).toEqual([]);
    expect(app.getState().saveState).toBe("unsaved");
    device.lifecycle.become("background");
    await wait(0);
    expect(writes.texts).toEqual(["没有自动保存"]);
  });

  test("stops and goes on with the author's setting", async () => {
    const { updatePreferences } = app.getState();
    type("一");
    await updatePreferences({ autoSave: false });
    await wait(5000);
    expect(writes.texts).toEqual([]);
    await updatePreferences({ autoSave: true });
    await wait(500);
    expect(writes.texts).toEqual(["一"]);
    expect(app.getState().saveState).toBe("saved");
  });

  test("is over once all is written, also when it was asked for during a write", async () => {
    await app.getState().updatePreferences({ autoSave: false });
    writes.hold();
    type("一");
    const first = app.getState().flushDocument();
    await wait(0);
    type("一二");
    const second = app.getState().flushDocument();
    writes.release();
    await Promise.all([first, second]);
    expect(writes.texts).toEqual(["一", "一二"]);
    expect(app.getState().saveState).toBe("saved");
  });

  test("is not for a document that the works don't hold", async () => {
    const { activeDocument, document } = app.getState();
    app.setState({ activeDocument: activeDocument && { ...activeDocument, documentPath: "a.md" } });
    type("无处可写");
    await app.getState().flushDocument();
    expect(app.getState()).toMatchObject({ document, saveState: "saved", lastError: null });
  });

  test("keeps a document open whose text can't be saved", async () => {
    const { activeDocument } = app.getState();
    type("一");
    writes.failNext = "writeText";
    await app.getState().createWorkspace({ workspaceType: "script", title: "第二部" });
    expect(app.getState()).toMatchObject({ activeDocument, document: "一", saveState: "error" });
  });

  test("loses nothing when another work is opened during a write", async () => {
    const first = app.getState().activeDocument;
    writes.hold();
    type("第一部");
    await wait(500);
    const creating = app.getState().createWorkspace({ workspaceType: "script", title: "第二部" });
    type("太晚了"); // nothing is taken while works are switched
    writes.release();
    await creating;
    type("第二部的开头");
    if (first) await app.getState().selectWorkspaceDocument(first);
    expect(app.getState().document).toBe("第一部");
    expect(writes.texts).toContain("第二部的开头");
  });
});

test("a novel's index takes the time of a text when its author rests or leaves, not before", async () => {
  const app = await openApp("long");
  const { projectId } = app.getState().activeDocument ?? {};
  const index = `quillmere-v1/catalog-projects/long-books/${projectId}/long/index.json`;
  const type = async (text: string) => {
    app.getState().updateDocument(text);
    await vi.advanceTimersByTimeAsync(500);
    expect(app.getState().saveState).toBe("saved");
  };
  await type("雨");
  await vi.advanceTimersByTimeAsync(60_000);
  const first = await device.files.readText(index);
  for (let letters = 2; letters <= 30; letters += 1) await type("雨".repeat(letters));
  expect(await device.files.readText(index)).toBe(first);
  await vi.advanceTimersByTimeAsync(10_000);
  const rested = await device.files.readText(index);
  expect(rested).not.toBe(first);

  await vi.advanceTimersByTimeAsync(60_000);
  await type("停");
  expect(await device.files.readText(index)).toBe(rested);
  device.lifecycle.become("background");
  await vi.advanceTimersByTimeAsync(0);
  expect(await device.files.readText(index)).not.toBe(rested);
});

describe("conversations", () => {
  const say = (app: AppStore, content: string) => {
    const { conversation } = app.getState();
    const message = {
      id: "m1",
      role: "user",
      content,
      createdAt: now(),
      status: "complete",
      proposalIds: [],
    } as const;
    app.setState({ conversation: { ...conversation, messages: [message] } });
  };

  test("a new one can't begin before the stored one is open", async () => {
    const app = await openApp("short");
    say(app, "写一个开头");
    await app.getState().flushPending();

    const restarted = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
    const starting = restarted.getState().initialize();
    expect(await restarted.getState().startNewConversation()).toEqual({ status: "busy" });
    await starting;
    expect(restarted.getState().conversation.messages).toHaveLength(1);
  });

  test.each(["begin", "delete"])("one that fails to %s leaves the old one", async (action) => {
    const app = await openApp("short");
    say(app, "写一个开头");
    await app.getState().flushPending();
    const { conversation, startNewConversation, deleteConversation } = app.getState();
    writes.failNext = "writeText";
    const outcome = await (action === "begin"
      ? startNewConversation()
      : deleteConversation(conversation.activeSessionId));
    expect(outcome).toMatchObject({ status: "failed" });
    expect(app.getState()).toMatchObject({ conversation, lastError: { code: "storage" } });
    expect(await app.getState().retryConversationSave()).toMatchObject({ status: "done" });

    const restarted = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
    await restarted.getState().initialize();
    expect(restarted.getState().conversation).toEqual(conversation);
  });

  test("a message is copied only from the open session of the open document", async () => {
    const app = await openApp("short");
    say(app, "写一个开头");
    const { activeDocument, conversation, copyConversationMessage } = app.getState();
    const copy = (selection: typeof activeDocument, sessionId: string, messageId: string) =>
      copyConversationMessage({ kind: "workspace", selection }, sessionId, messageId);
    const session = conversation.activeSessionId;
    expect(await copy(null, session, "m1")).toBe(false);
    expect(await app.getState().startNewConversation()).toMatchObject({ status: "done" });
    expect(await copy(activeDocument, session, "m1")).toBe(false);
    expect(await app.getState().selectConversation(session)).toMatchObject({ status: "done" });
    expect(await copy(activeDocument, session, "m1")).toBe(true);
    expect(device.clipboard.text).toBe("写一个开头");
  });

  test("a deleted session does not come back from a write that was under way", async () => {
    const app = await openApp("short");
    const { conversation, activeDocument } = app.getState();
    say(app, "写一个开头");
    writes.hold();
    const flushing = app.getState().flushPending();
    await vi.advanceTimersByTimeAsync(0);
    const deleting = app.getState().deleteConversation(conversation.activeSessionId);
    writes.release();
    await Promise.all([flushing, deleting]);
    expect(await deleting).toMatchObject({ status: "done" });
    await app.getState().flushPending();

    const restarted = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
    await restarted.getState().initialize();
    expect(restarted.getState().activeDocument).toEqual(activeDocument);
    expect(restarted.getState().conversation.messages).toEqual([]);
    expect(restarted.getState().conversation.history).toEqual([]);
  });
});

describe("changes of a work", () => {
  test("a drag in an old order is refused, and the present one is shown", async () => {
    const app = await openApp("short");
    const { activeDocument, workspaceTrees, reorderWorkspaceDocuments } = app.getState();
    const { projectId } = activeDocument ?? { projectId: "" };
    const request = { expectedDocumentIds: ["doc_gone"], documentIds: ["doc_gone"] };
    expect(await reorderWorkspaceDocuments(projectId, "short", request)).toMatchObject({
      status: "failed",
    });
    expect(app.getState()).toMatchObject({
      phase: "ready",
      isSwitchingWorkspace: false,
      lastError: { code: "busy", message: "目录顺序已更新，请重新拖动。" },
      workspaceTrees,
    });
    expect(app.getState().workspaceTrees).not.toBe(workspaceTrees);
  });

  test.each(["before the list is opened", "while it is open"])(
    "a novel's lists take changes when its chapter was edited %s, also without auto-save",
    async (time) => {
      const app = await openApp("long");
      const { projectId } = app.getState().activeDocument ?? { projectId: "" };
      await app.getState().updatePreferences({ autoSave: false });
      const edit = () => app.getState().updateDocument("他推开门。");

      if (time === "before the list is opened") edit();
      const structure = doneValue(await app.getState().loadWorkspaceLongStructure(projectId));
      if (time === "while it is open") edit();
      else await app.getState().flushPending(); // the author looks at another app
      const changed = await app
        .getState()
        .mutateWorkspaceLongStructure(projectId, structure.revision, {
          type: "create-worldbuilding",
          title: "门派",
          format: "list",
        });
      expect(app.getState().lastError).toBeNull();
      expect(doneValue(changed).worldbuilding.map(({ title }) => title)).toContain("门派");

      const restarted = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
      await restarted.getState().initialize();
      expect(restarted.getState().document).toBe("他推开门。");
    },
  );

  test("a change planned on a revision that another one has replaced is refused", async () => {
    const app = await openApp("long");
    const { activeDocument, loadWorkspaceLongStructure, updateDocument } = app.getState();
    const projectId = activeDocument?.projectId ?? "";
    const seen = doneValue(await loadWorkspaceLongStructure(projectId)).revision;
    const create = (title: string) =>
      app.getState().mutateWorkspaceLongStructure(projectId, seen, {
        type: "create-worldbuilding",
        title,
        format: "list",
      });
    expect(await create("门派")).toMatchObject({ status: "done" });
    updateDocument("他推开门。");
    expect(await create("山川")).toMatchObject({ status: "failed" });
    expect(app.getState()).toMatchObject({
      document: "他推开门。",
      lastError: { message: "长篇结构已在其他操作中更新，请刷新后重试。" },
    });
  });

  test("what was written before the first work stays open when that can't be made", async () => {
    const app = composeApp(device);
    await app.getState().initialize();
    app.getState().updateDocument("旧稿");
    failOnceMoved();
    await app.getState().createWorkspace({ workspaceType: "short", title: "雨夜" });
    expect(app.getState().lastError?.code).toBe("storage");
    app.getState().updateDocument("旧稿，改过");
    await app.getState().flushPending();

    const restarted = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
    await restarted.getState().initialize();
    expect(restarted.getState().document).toBe("旧稿，改过");
  });

  test("a work that went although its deletion failed does not stay open", async () => {
    const app = await openApp("short");
    const { projectId } = app.getState().activeDocument ?? { projectId: "" };
    failOnceMoved();
    expect(await app.getState().deleteWorkspaceProject(projectId, "short")).toMatchObject({
      status: "failed",
    });
    expect(app.getState()).toMatchObject({ activeDocument: null, lastError: { code: "storage" } });
    await app.getState().createWorkspace({ workspaceType: "short", title: "第二部" });
    expect(app.getState().workspaceTrees.map(({ label }) => label)).toEqual(["第二部"]);
  });
});

test("a preference that can't be saved is rolled back alone", async () => {
  const app = await openApp("short");
  writes.failNext = "writeText";
  const first = app.getState().updatePreferences({ appearance: "dark" });
  const second = app.getState().updatePreferences({ conversationFontSize: 18 });
  expect(app.getState().preferences).toMatchObject({
    appearance: "dark",
    conversationFontSize: 18,
  });
  await expect(first).rejects.toThrow();
  await second;
  const kept = { appearance: "system", conversationFontSize: 18 };
  expect(app.getState().preferences).toMatchObject(kept);

  const restarted = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
  await restarted.getState().initialize();
  expect(restarted.getState().preferences).toMatchObject(kept);
});

test("works stay in the author's order when one of them is renamed or deleted", async () => {
  const made = await openApp("short");
  for (const title of ["山", "海", "塔"]) {
    await made.getState().createWorkspace({ workspaceType: "short", title });
  }
  const registry = "quillmere-v1/catalog-registry.json";
  const stored = JSON.parse(await device.files.readText(registry));
  stored.projects.reverse();
  await device.files.writeText(registry, JSON.stringify(stored));

  const restarted = memoryPlatform({ disk: disk.afterPowerCut() });
  const app = composeApp(restarted);
  await app.getState().initialize();
  const titles = () => app.getState().workspaceTrees.map(({ label }) => label);
  const idOf = (title: string) =>
    app.getState().workspaceTrees.find(({ label }) => label === title)?.projectId ?? "";
  expect(titles()).toEqual(["塔", "海", "山", "雨夜"]);
  await app.getState().renameWorkspaceProject(idOf("海"), "short", "大海");
  await app.getState().deleteWorkspaceProject(idOf("山"), "short");
  expect(titles()).toEqual(["塔", "大海", "雨夜"]);
});

test("every refusal and every failure leaves the app free for the next change", async () => {
  const app = await openApp("short");
  const { projectId } = app.getState().activeDocument ?? { projectId: "" };
  const plot = doneValue(await app.getState().loadWorkspacePlotStructure(projectId, "short"));
  const changes = [
    () => app.getState().createWorkspace({ workspaceType: "long", title: "新作" }),
    () => app.getState().renameWorkspaceProject(projectId, "short", "新名"),
    () => app.getState().startNewConversation(),
    () => app.getState().deleteConversation(app.getState().conversation.activeSessionId),
    () => app.getState().saveWorkspaceWritingContext(projectId, "short", "多用短句。"),
    () =>
      app.getState().mutateWorkspacePlotStructure(projectId, "short", plot.revision, {
        type: "create",
        title: "转折",
        description: "",
      }),
  ];
  for (const change of changes) {
    writes.failEvery = true;
    await change();
    writes.failEvery = false;
    expect(app.getState().isSwitchingWorkspace, String(change)).toBe(false);
    expect(app.getState().lastError, String(change)).not.toBeNull();
  }

  writes.hold();
  const renaming = app.getState().renameWorkspaceProject(projectId, "short", "新名");
  expect(await app.getState().deleteWorkspaceProject(projectId, "short")).toEqual({
    status: "busy",
  });
  writes.release();
  expect(await renaming).toMatchObject({ status: "done" });
  expect(app.getState().workspaceTrees[0]?.label).toBe("新名");
});

/** The next folder reaches its place, and yet the device reports a failure. */
function failOnceMoved(): void {
  const { files } = device;
  const move = files.move.bind(files);
  const failing = vi.spyOn(files, "move").mockImplementation(async (from, to) => {
    await move(from, to);
    if ((await files.entry(to))?.kind !== "folder") return;
    failing.mockRestore();
    throw new Error("The disk failed.");
  });
}

async function openApp(workspaceType: "short" | "long"): Promise<AppStore> {
  const app = composeApp(writes.over(device));
  await app.getState().initialize();
  await app.getState().createWorkspace({ workspaceType, title: "雨夜" });
  return app;
}

function now(): string {
  return new Date().toISOString();
}
