/*
 * Checks how a start copes with texts that are absent or fail to read, on an in-memory device
 * holding a generated novel. `startWith` writes the chosen texts, starts the workspace and returns
 * the result together with the recorded file calls.
 */
import { expect, test } from "vitest";
import { DAMAGED_TEXT } from "@/domain/core/text/damaged-text";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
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
  // Rejects before the device is asked, so a text can exist and still be unreadable, which differs
  // from a missing one.
  const readText: DeviceFiles["readText"] = (file) =>
    isUnreadable(file) ? Promise.reject(new Error("Unreadable.")) : device.files.readText(file);
  const files = faultyFiles({ ...faultyFiles(device.files), readText });
  return { ...(await workspaceOn({ ...device, files }).bootstrap()), calls: files.calls };
}

test("a start opens the selected text although its file is missing, and says so", async () => {
  // `slice(1)` leaves out just the selected first chapter's text.
  const { document, recoveryWarnings, calls } = await startWith(BODIES.slice(1));
  expect(document).toBe("");
  expect(recoveryWarnings).toMatchObject([{ message: DAMAGED_TEXT }]);
  // Fewer file calls than chapters shows that the start does not go through the texts one by one.
  expect(calls.length).toBeLessThan(BODIES.length);
});

test("the fallback gives up on a novel after a few unreadable files", async () => {
  const all = collectLongWorkspaceFileReferences(NOVEL).map(({ id }) => id);
  // With each Markdown file under `long-books` failing, no fallback text can succeed, so the ten
  // warnings show where the attempts end.
  const { recoveryWarnings } = await startWith(all, (file) => /long-books.*\.md$/.test(file));
  expect(recoveryWarnings).toHaveLength(10);
});
