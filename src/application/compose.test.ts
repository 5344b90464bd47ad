import { expect, test } from "vitest";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import { faultyFiles } from "../../tests/support/disk/faults";
import { composeApp } from "./compose";

test("each kind of work is made, and everything is there after a crash", async () => {
  const disk = new MemoryDisk();
  const app = composeApp(memoryPlatform({ disk }));
  await app.getState().initialize();
  for (const workspaceType of ["short", "script", "long"] as const) {
    await app.getState().createWorkspace({ workspaceType, title: ` 雨夜 ${workspaceType} ` });
  }
  app.getState().updateDocument("他推开门。");
  await app.getState().flushPending();
  expect(app.getState()).toMatchObject({ lastError: null, recoveryWarnings: [] });

  const restarted = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
  await restarted.getState().initialize();
  const { workspaceTrees, activeDocument, document, recoveryWarnings } = restarted.getState();
  expect(workspaceTrees.map(({ label }) => label)).toEqual([
    "雨夜 short",
    "雨夜 script",
    "雨夜 long",
  ]);
  expect([activeDocument?.title, document, recoveryWarnings]).toEqual(["第一章", "他推开门。", []]);
});

test("a start that has nothing to mend writes nothing", async () => {
  let disk = new MemoryDisk();
  const start = async () => {
    const device = memoryPlatform({ disk });
    const files = faultyFiles(device.files);
    const app = composeApp({ ...device, files });
    await app.getState().initialize();
    disk = disk.afterPowerCut();
    return { app, files };
  };
  await start();
  expect((await start()).files.steps).toEqual([]);
  await (await start()).app.getState().createWorkspace({ workspaceType: "long", title: "雨夜" });
  expect((await start()).files.steps).toEqual([]);
});
