/*
 * Runs the startup cleanup against an in-memory device that is made anew for each test. `fill`
 * writes files, a cleanup runs over them, and what the backend still holds shows what was taken
 * away. Without an idle scheduler the deferred sweep is over when `run` returns; the test that
 * passes one has to wait for `sweepSettled`.
 */
import { beforeEach, expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { storageOn, textsIn } from "../../../../tests/support/storage/files";
import { WorkspaceStartupCleanup } from "./startup-cleanup";

const BOOKS = "catalog-projects/books";
const NOVEL = "catalog-projects/long-books/longbook_a";
const CORRUPT = "corrupt-2026-01-01T00-00-00-000Z-1";

let backend: ReturnType<typeof storageOn>["backend"];
beforeEach(async () => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  backend = storageOn(device).backend;
});

test("a start removes what interrupted writes have left, and nothing of the author's", async () => {
  const leftovers = [
    "workspace-session.json.tmp-operation_x_y",
    "model-usage-v1.json.tmp-abc",
    "catalog-projects/.catalog-staging/one/quillmere.json",
    `${BOOKS}/book_a.creating-op1/quillmere.json`,
    "catalog-projects/long-books/longbook_b.deleting-op2/long/index.json",
    `${BOOKS}/book_a/chapter.md.tmp-op_1`,
    `${NOVEL}/long/chapters/index.json.tmp-op_2`,
    "catalog-projects/skills/文风/entries/a/b/c/entry.md.tmp-op_3",
  ];
  // Each path misses one condition: "notes.json" is not among the known root files, "notes" is no
  // work id, and a dot ends the match in "op.1" and "tmp-v2.md". A corrupt backup is skipped with
  // all it holds, even a temporary file.
  const kept = [
    "notes.json.tmp-abc",
    `${BOOKS}/notes.creating-op1/a.md`,
    `${BOOKS}/book_a.creating-op.1/quillmere.json`,
    `${BOOKS}/book_a/chapter.md.${CORRUPT}`,
    `${BOOKS}/book_a/draft.tmp-v2.md`,
    `${BOOKS}/book_a/old.${CORRUPT}/chapter.md.tmp-op_1`,
    "catalog-projects/skills/文风/quillmere.json",
  ];
  await fill([...leftovers, ...kept]);
  const cleanup = new WorkspaceStartupCleanup({ backend, queue: new ProjectOperationQueue() });
  // The calls overlap: the second waits for the pass of the first and gets no warnings, so the 8
  // removals are reported once.
  const warnings = await Promise.all([cleanup.run(), cleanup.run()]);
  expect(warnings).toEqual([["已清理 8 个工作区临时写入或创建目录。"], []]);
  expect(new Set(Object.keys(await textsIn(backend)))).toEqual(new Set(kept));
});

test("folders deep in a work are swept when the app is idle, under the work's lock", async () => {
  const leftovers = Array.from(
    { length: 30 },
    (_, at) => `${NOVEL}/long/chapters/${at}/x/a.md.tmp-op`,
  );
  await fill(leftovers);
  const queue = new ProjectOperationQueue();
  let saved = () => {};
  // Stands for a running save: it holds the work's lock until `saved` is called, and the first
  // batch queues up behind it.
  const saving = queue.enqueue("longbook_a", () => new Promise<void>((done) => (saved = done)));
  let steps = 0;
  const scheduleIdle = (step: () => void) => {
    steps += 1;
    setTimeout(step);
  };
  const cleanup = new WorkspaceStartupCleanup({ backend, queue, scheduleIdle });
  // Nothing to report yet: the numbered folders lie below the depth that the start itself looks
  // at, so all 30 are deferred.
  expect(await cleanup.run()).toEqual([]);
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(Object.keys(await textsIn(backend))).toHaveLength(30);

  saved();
  await saving;
  await cleanup.sweepSettled();
  expect(await textsIn(backend)).toEqual({});
  // Each of the 30 numbered folders adds its "x" when swept, which makes batches of 24, 24 and 12.
  expect(steps).toBe(3); // 60 folders, 24 at a time
});

test("one path that cannot be removed does not keep the app from opening", async () => {
  await fill([`${BOOKS}/book_a/one.md.tmp-op`, `${BOOKS}/book_a/two.md.tmp-op`]);
  const remove = backend.delete.bind(backend);
  backend.delete = async (path) => {
    if (path.includes("one.md")) throw new Error("无法删除");
    await remove(path);
  };
  const cleanup = new WorkspaceStartupCleanup({ backend, queue: new ProjectOperationQueue() });
  // The count is put in front after the pass, and covers only the path that was really deleted.
  expect(await cleanup.run()).toEqual([
    "已清理 1 个工作区临时写入或创建目录。",
    `无法清理工作区临时路径 ${BOOKS}/book_a/one.md.tmp-op：无法删除`,
  ]);
});

async function fill(paths: readonly string[]): Promise<void> {
  for (const path of paths) await backend.write(path, "文");
}
