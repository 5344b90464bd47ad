import { beforeEach, expect, test } from "vitest";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { createWorkspaceCreationDefaults } from "@/domain/preferences/creation-defaults";
import { mergeImportedPlotDefaults } from "@/domain/sync/synced-plot-stages";
import { memoryPlatform } from "@/platform/memory/platform";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { exportSyncBook, importSyncBook } from "@/storage/sync/book-bridge";
import { storageOn } from "../../../tests/support/storage/files";
import { smallBook } from "../../../tests/support/works/small-book";
import { reconcileSyncedCreationDefaults } from "./synced-creation-defaults";

const DEFAULTS = createWorkspaceCreationDefaults();
const IS_FULL = "新建默认结构已达容量上限，部分同步阶段未加入；作品中的原有阶段和正文已保留。";

let backend: FileTreeBackend;
beforeEach(async () => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  ({ backend } = storageOn(device));
});

/** A book from another device. The file of its outline is that of a built-in stage. */
async function receivedBook(id: string): Promise<BookProjectManifest> {
  const book = smallBook();
  const elsewhere = {
    ...book,
    id,
    plotStages: book.plotStages.map((stage) => ({ ...stage, description: "写清线索。" })),
  };
  const { manifest, files } = importSyncBook(exportSyncBook(elsewhere).manifest);
  for (const [name, text] of Object.entries(files))
    await backend.write(fileOf(manifest, name), text);
  return manifest;
}

function fileOf({ id }: { readonly id: string }, name: string): string {
  return `catalog-projects/books/${id}/${name}`;
}

const summaryOf = ({ id, title, bookType }: BookProjectManifest) => ({
  id,
  title,
  workspaceType: bookType,
});

test("plot stages from other devices are offered once, switched off", async () => {
  const books = [await receivedBook("book_a"), await receivedBook("book_b")].map(summaryOf);
  const first = await reconcileSyncedCreationDefaults(backend, books, DEFAULTS);
  expect(first.warnings).toEqual([]);
  const offered = first.defaults.short.plotStages.slice(DEFAULTS.short.plotStages.length);
  expect(offered).toEqual([
    // The author's defaults have stages of these names.
    expect.objectContaining({ title: "剧情设计（2）", description: "写清线索。", enabled: false }),
    expect.objectContaining({ title: "导语设计（2）", enabled: false }),
  ]);
  expect(first.defaults.script).toEqual(DEFAULTS.script);

  const again = await reconcileSyncedCreationDefaults(backend, books, first.defaults);
  expect(again.defaults).toBe(first.defaults);
  const deleted = { ...first.defaults, short: DEFAULTS.short };
  expect((await reconcileSyncedCreationDefaults(backend, books, deleted)).defaults).toBe(deleted);
});

test("a book without an identity is read as it was received", async () => {
  const book = await receivedBook("book_a");
  await backend.delete(fileOf(book, ".quillmere-project-sync-identity.json"));
  const found = await reconcileSyncedCreationDefaults(backend, [summaryOf(book)], DEFAULTS);
  expect(found.defaults.importedPlotStageKeys?.short).toHaveLength(2);
});

test("a book with an unreadable identity is skipped, and the others are merged", async () => {
  const [sound, foreign] = [await receivedBook("book_a"), await receivedBook("book_b")];
  const identity = ".quillmere-project-sync-identity.json";
  await backend.write(fileOf(foreign, identity), await backend.read(fileOf(sound, identity)));
  const books = [{ ...summaryOf(foreign), title: "外来" }, summaryOf(sound)];
  const found = await reconcileSyncedCreationDefaults(backend, books, DEFAULTS);
  expect(found.warnings).toEqual(["作品“外来”的同步结构无法读取，未导入新建默认结构。"]);
  expect(found.defaults.importedPlotStageKeys?.short).toHaveLength(2);
});

test("stages over the limit are reported at every start, and offered again", async () => {
  const book = summaryOf(await receivedBook("book_a"));
  const plotStages = Array.from({ length: 32 }, (_, at) => ({
    key: `stage_${at}`,
    title: `阶段 ${at}`,
    description: "",
    enabled: true,
  }));
  const full = { ...DEFAULTS, short: { ...DEFAULTS.short, plotStages } };
  const found = await reconcileSyncedCreationDefaults(backend, [book], full);
  expect(found).toEqual({ defaults: full, skipped: 2, warnings: [IS_FULL] });
  expect(found.defaults).toBe(full);
});

test("a long title is shortened to fit its number", () => {
  const title = "a".repeat(256);
  const stage = (key: string) => ({
    key,
    title: key === "sync_b" ? "A".repeat(256) : title,
    description: "",
  });
  const stages = { short: [stage("sync_a"), stage("sync_b")], script: [] };
  const { defaults } = mergeImportedPlotDefaults(DEFAULTS, stages);
  const titles = defaults.short.plotStages.slice(-2).map((offered) => offered.title);
  expect(titles).toEqual([title, `${"A".repeat(253)}（2）`]);
});
