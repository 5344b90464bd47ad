import { expect, test } from "vitest";
import { composeApp } from "@/application/compose";
import { MemoryDisk } from "@/platform/memory/memory-files";
import { memoryPlatform } from "@/platform/memory/memory-platform";

test("one app at a time has the workspace, and the next one after a crash", async () => {
  const disk = new MemoryDisk();
  expect(await composeApp(memoryPlatform({ disk })).openWorkspace()).toBe(true);
  expect(await composeApp(memoryPlatform({ disk })).openWorkspace()).toBe(false);
  const restarted = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
  expect(await restarted.openWorkspace()).toBe(true);
});
