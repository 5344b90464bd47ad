import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { MemoryDisk } from "@/platform/memory/memory-files";
import { type MemoryPlatform, memoryPlatform } from "@/platform/memory/memory-platform";
import type { DeviceFiles } from "@/platform/platform";
import { faultyFiles } from "../../tests/support/faults";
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

  test("tells why it failed, and works once the reason is gone", async () => {
    const other = memoryPlatform({ disk });
    await other.claimWorkspace();
    const app = composeApp(device);
    await app.getState().initialize();
    expect(app.getState()).toMatchObject({ phase: "error", lastError: { code: "busy" } });

    writes.failEvery = true;
    const restarted = composeApp(writes.over(memoryPlatform({ disk: disk.afterPowerCut() })));
    await restarted.getState().initialize();
    writes.failEvery = false;
    expect(restarted.getState().lastError?.message).toBe("无法写入本地工作区文件。");
    await restarted.getState().initialize();
    expect(restarted.getState()).toMatchObject({ phase: "ready", lastError: null });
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

  test("takes along what is typed during a write, and what comes after a failed one", async () => {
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

  test("tells of a write that failed, and the next change saves all", async () => {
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

describe("conversations", () => {
  test("a deleted session does not come back from a write that was under way", async () => {
    const app = await openApp("short");
    const { conversation, activeDocument } = app.getState();
    const message = {
      id: "m1",
      role: "user",
      content: "写一个开头",
      createdAt: now(),
      status: "complete",
      proposalIds: [],
    } as const;
    app.setState({ conversation: { ...conversation, messages: [message] } });
    writes.hold();
    const flushing = app.getState().flushPending();
    await vi.advanceTimersByTimeAsync(0);
    const deleting = app.getState().deleteConversation(conversation.activeSessionId);
    writes.release();
    await Promise.all([flushing, deleting]);
    expect(await deleting).toBe(true);
    await app.getState().flushPending();

    const restarted = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
    await restarted.getState().initialize();
    expect(restarted.getState().activeDocument).toEqual(activeDocument);
    expect(restarted.getState().conversation.messages).toEqual([]);
    expect(restarted.getState().conversation.history).toEqual([]);
  });
});

test("every refusal and every failure leaves the app free for the next change", async () => {
  const app = await openApp("short");
  const { projectId } = app.getState().activeDocument ?? { projectId: "" };
  const plot = await app.getState().loadWorkspacePlotStructure(projectId, "short");
  const changes = [
    () => app.getState().createWorkspace({ workspaceType: "long", title: "新作" }),
    () => app.getState().renameWorkspaceProject(projectId, "short", "新名"),
    () => app.getState().startNewConversation(),
    () =>
      app.getState().mutateWorkspacePlotStructure(projectId, "short", plot?.revision ?? 0, {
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
  expect(await app.getState().deleteWorkspaceProject(projectId, "short")).toBe(false);
  writes.release();
  expect(await renaming).toBe(true);
  expect(app.getState().workspaceTrees[0]?.label).toBe("新名");
});

async function openApp(workspaceType: "short" | "long"): Promise<AppStore> {
  const app = composeApp(writes.over(device));
  await app.getState().initialize();
  await app.getState().createWorkspace({ workspaceType, title: "雨夜" });
  return app;
}

function now(): string {
  return new Date().toISOString();
}

/** The texts of documents that reach the disk, which can be held back or made to fail. */
class DiskWrites {
  readonly texts: string[] = [];
  failNext: keyof DeviceFiles | null = null;
  failEvery = false;
  private gate = Promise.resolve();
  private open = () => {};

  over(platform: MemoryPlatform): MemoryPlatform {
    const { files } = platform;
    const step = async <T>(name: keyof DeviceFiles, take: () => Promise<T>): Promise<T> => {
      const fails = this.failNext === name;
      if (fails) this.failNext = null;
      if (name === "writeText") await this.gate;
      if (fails || (this.failEvery && name === "writeText")) throw new Error("The disk failed.");
      return take();
    };
    return {
      ...platform,
      files: {
        ...faultyFiles(files),
        writeText: (file, text) =>
          step("writeText", async () => {
            await files.writeText(file, text);
            if (file.includes(".body.md")) this.texts.push(text);
          }),
      },
    };
  }

  hold(): void {
    this.gate = new Promise((resolve) => {
      this.open = resolve;
    });
  }

  release(): void {
    this.open();
  }
}
