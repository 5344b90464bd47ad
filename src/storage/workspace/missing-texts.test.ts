import { expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles } from "@/platform/platform";
import { faultyFiles } from "../../../tests/support/disk/faults";
import { workspaceOn } from "../../../tests/support/storage/workspace";
import { generatedNovel } from "../../../tests/support/works/novel";
import { writeOpenNovel } from "../../../tests/support/works/open-novel";

const NOVEL = generatedNovel({ chapters: 200, volumes: 2 });
const BODIES = NOVEL.chapters.map(({ body }) => body.id);

/** Starts with the novel's first chapter selected, on a device that has only the given texts. */
async function startWith(documentIds: readonly string[], isUnreadable = (_file: string) => false) {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const texts = Object.fromEntries(documentIds.map((id) => [id, "还在。"]));
  await writeOpenNovel(device.files, { novel: NOVEL, documentId: BODIES[0] ?? "", texts });
  const readText: DeviceFiles["readText"] = (file) =>
    isUnreadable(file) ? Promise.reject(new Error("Unreadable.")) : device.files.readText(file);
  const files = faultyFiles({ ...faultyFiles(device.files), readText });
  return { ...(await workspaceOn({ ...device, files }).bootstrap()), calls: files.calls };
}

test("the fallback skips a novel's missing files and opens the one that is left", async () => {
  const none = await startWith([]);
  expect(none.recoveryWarnings).toHaveLength(3);
  expect(none.calls.length).toBeLessThan(BODIES.length);

  const last = await startWith(BODIES.slice(-1));
  expect(last.document).toBe("还在。");
  expect(last.recoveryWarnings.slice(3)).toEqual([
    { kind: "recovery", message: "已自动打开可用作品文档：第 200 章。" },
  ]);
  expect(last.calls.length).toBeLessThan(BODIES.length);
});

test("the fallback gives up on a novel after a few unreadable files", async () => {
  const { recoveryWarnings } = await startWith(BODIES, (file) => /long-books.*\.md$/.test(file));
  expect(recoveryWarnings).toHaveLength(10);
});
