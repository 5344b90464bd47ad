/*
 * Checks that a leftover staged file that can't be deleted neither hides a novel from a scan nor
 * causes a warning.
 */
import { expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import { projectFilePath } from "@/storage/files/layout/project-paths";
import { LONG_PROJECT_STAGING } from "@/storage/files/transactions/long-project-intent";
import { faultyFiles } from "../../../tests/support/disk/faults";
import { novelSeed, novelsOn } from "../../../tests/support/storage/novels";
import { smallNovel } from "../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../tests/support/works/small-novel-manifest";

test("a novel opens although what a crash left in it can't be removed", async () => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const index = smallNovel();
  const { novels, backend } = novelsOn(device);
  await novels.create(novelSeed(smallNovelManifest(), index));
  // Stands for a change that was staged but never committed.
  await backend.write(projectFilePath("long", index.bookId, `${LONG_PROJECT_STAGING}/0`), "半");

  const refuse = () => Promise.reject(new Error("The device is read-only."));
  // The same device is opened again, so the novel and the staged file are still there. The
  // refusing delete comes last in order to override the one spread in before it.
  const stuck = novelsOn({ ...device, files: { ...faultyFiles(device.files), delete: refuse } });
  expect(await stuck.novels.scan()).toMatchObject({ projects: [{ index }], warnings: [] });
});
