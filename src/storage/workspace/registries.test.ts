/*
 * Runs the registries against an in-memory device whose folders are filled with sample works. Each
 * `start` builds the storage again on the same device, so what a test sees after a second start
 * comes from the files and not from a warm cache. The tests cover the stored order, damaged and
 * missing registry files, folders that can't be listed, and the promise that unchanged works cause
 * no writes. Faults are injected by wrapping or replacing the device's file functions.
 */
import { expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles, Platform } from "@/platform/platform";
import { WORKSPACE_ROOT_DIRECTORY } from "@/storage/files/backend/device-file-tree-backend";
import { faultyFiles, testEveryFault } from "../../../tests/support/disk/faults";
import { textsIn } from "../../../tests/support/storage/files";
import { registriesOn } from "../../../tests/support/storage/registries";
import { smallBook } from "../../../tests/support/works/small-book";
import { smallNovel } from "../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../tests/support/works/small-novel-manifest";

/**
 * Has to match the text of `catalogSyncNotice` in registries.ts exactly.
 */
const SYNCED = "创作空间及技能/素材注册表已根据项目清单自动同步。";

async function deviceWith(...works: readonly string[]): Promise<Platform> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  for (const id of works) await putWork(device, id);
  return device;
}

async function putWork({ files }: Platform, id: string): Promise<void> {
  // The id's prefix alone decides the kind: "longbook_a" goes to `long-books` with a manifest and
  // an index, "book_a" to `books` with a manifest only.
  const isNovel = id.startsWith("longbook_");
  const folder = `${WORKSPACE_ROOT_DIRECTORY}/catalog-projects/${isNovel ? "long-books" : "books"}/${id}`;
  const manifest = isNovel ? smallNovelManifest() : smallBook();
  // `id` comes after the spread so that it replaces the sample's own; otherwise all works of a
  // kind would share one id.
  await files.writeText(`${folder}/quillmere.json`, JSON.stringify({ ...manifest, id }));
  if (!isNovel) return;
  await files.writeText(
    `${folder}/long/index.json`,
    JSON.stringify({ ...smallNovel(), bookId: id }),
  );
}

/** Loads the registries as a new start of the app would. */
async function start(device: Platform) {
  const storage = registriesOn(device);
  const { registry, syncNotices, ...load } = await storage.registries.bootstrap();
  // Sync notices are joined to the warnings, so an empty list in a test also proves that the
  // stored registries already matched the folders.
  const warnings = [...load.warnings, ...syncNotices];
  // Books come before novels, whatever order the works were put on the device.
  const ids = [...registry.catalog.projects, ...registry.longProjects.projects].map(({ id }) => id);
  return { ...storage, registry, warnings, ids };
}

test("the first start writes the registries, the second one writes nothing", async () => {
  const device = await deviceWith("book_a", "longbook_a");
  const first = await start(device);
  expect(first.warnings).toEqual([]);
  const texts = await textsIn(first.backend);
  expect(texts["catalog-registry.json.bak"]).toBe(texts["catalog-registry.json"]);
  expect(Object.keys(texts)).toContain("long-project-registry.json");

  // The wrapper records what the second start does to the files.
  const files = faultyFiles(device.files);
  const { ids, registries } = await start({ ...device, files });
  expect(ids).toEqual(["book_a", "longbook_a"]);
  expect(files.steps).toEqual([]);

  // This bootstrap reuses the repository of the second start, so its caches are filled and no
  // file's text should be read again.
  const before = files.calls.length;
  await registries.bootstrap();
  expect(files.calls.slice(before).filter((call) => call.startsWith("readText"))).toEqual([]);
});

test("works keep the author's order, whatever the folders' order is", async () => {
  const device = await deviceWith("book_b", "longbook_b");
  await start(device);
  await device.files.delete(`${WORKSPACE_ROOT_DIRECTORY}/catalog-projects/books/book_b`);
  for (const id of ["book_a", "longbook_a", "book_c"]) await putWork(device, id);
  const changed = await start(device);
  // The stored orders were [book_b] and [longbook_b]. With its folder gone, book_b drops out and
  // the new books follow in listing order, while longbook_b keeps its place ahead of the new
  // longbook_a.
  expect(changed.ids).toEqual(["book_a", "book_c", "longbook_b", "longbook_a"]);
  expect(changed.warnings).toEqual([SYNCED, "长篇注册表已根据项目索引自动同步。"]);

  const [first, second] = changed.registry.catalog.projects;
  if (!first || !second) throw new Error("Two books were put there.");
  // Adding a book that is already registered removes its old entry and appends the new one:
  // [book_a, book_c] becomes [book_c, book_a].
  await changed.registries.addCatalogProject(first); // to the end
  const reordered = await start(device);
  expect(reordered.ids.slice(0, 2)).toEqual(["book_c", "book_a"]);
  expect(reordered.warnings).toEqual([]);

  // A rebuild ignores the stored order, so the books return to the order of their folders.
  await reordered.registries.rebuild();
  expect((await start(device)).ids.slice(0, 2)).toEqual(["book_a", "book_c"]);
});

test("a damaged registry is restored from its backup in the old order, and the damaged file is kept", async () => {
  const device = await deviceWith("book_a", "book_b", "longbook_a");
  const { registry, registries, writer } = await start(device);
  const [first] = registry.catalog.projects;
  // Moves book_a behind book_b. The folders alone would give book_a first, so the order expected
  // below can only come from the backup.
  if (first) await registries.addCatalogProject(first);
  // Cut off in the middle of a key, so the text isn't valid JSON.
  await writer.write("catalog-registry.json", '{ "schemaVersion": 1, "pro');

  const { ids, warnings, backend } = await start(device);
  expect(ids).toEqual(["book_b", "book_a", "longbook_a"]);
  const [backup = ""] = Object.keys(await textsIn(backend)).filter((path) =>
    path.startsWith("catalog-registry.json.corrupt-"),
  );
  expect(await backend.read(backup)).toBe('{ "schemaVersion": 1, "pro');
  expect(warnings).toEqual([
    `创作空间及技能/素材注册表已损坏并备份：${backup}`,
    "已使用 catalog-registry.json.bak 恢复注册表。",
  ]);
  // A missing registry has to fall back on the backup just as a damaged one does.
  await backend.delete("catalog-registry.json");
  expect((await start(device)).ids).toEqual(["book_b", "book_a", "longbook_a"]);
});

testEveryFault("damaged registries lose no work", {
  async before(device) {
    for (const id of ["book_a", "longbook_a"]) await putWork(device, id);
    const { writer } = await start(device);
    // The catalog's file and its backup are both unusable, as is the novels' registry, so the
    // works can be found only through their folders.
    await writer.write("catalog-registry.json", "[]");
    await writer.write("catalog-registry.json.bak", "");
    await writer.write("long-project-registry.json", "{}");
  },
  run: start,
  // Whatever the fault did to `run`, a later start without faults must list both works.
  async after(device) {
    expect((await start(device)).ids).toEqual(["book_a", "longbook_a"]);
  },
});

test.each(["books", "long-books"])(
  "a folder %s that can't be read is not an empty one",
  async (name) => {
    const device = await deviceWith("book_a", "longbook_a");
    const { backend } = await start(device);
    const before = await textsIn(backend);

    let isBusy = () => true;
    const list: DeviceFiles["list"] = async (folder) => {
      // The slash matters: without it, "books" would match the folder `long-books` too. `isBusy`
      // is asked only about the folder under test.
      if (folder.endsWith(`/${name}`) && isBusy()) throw new Error("The device is busy.");
      return device.files.list(folder);
    };
    const failing = registriesOn({ ...device, files: { ...faultyFiles(device.files), list } });
    // Taking the failed listing for an empty folder would drop its works from the registry, so
    // both calls must reject.
    await expect(failing.registries.bootstrap()).rejects.toThrow("无法完整读取作品目录");
    await expect(failing.registries.rebuild()).rejects.toThrow("无法完整读取作品目录");
    let asked = 0;
    // Odd calls fail and even ones succeed, so a listing gets through only if it is tried again
    // after its first failure.
    isBusy = () => {
      asked += 1;
      return asked % 2 === 1;
    };
    expect((await failing.registries.bootstrap()).warnings).toEqual([]);
    // Neither the rejected calls nor the retried one may have changed a file.
    expect(await textsIn(backend)).toEqual(before);
  },
);

test("a novel is refreshed in its place, and written only when it changed", async () => {
  const device = await deviceWith("longbook_a", "longbook_b");
  const { registries, backend } = await start(device);
  const files = "catalog-projects/long-books/longbook_a";
  const before = await textsIn(backend, "");
  await registries.refreshLongProject("longbook_a");
  expect(await textsIn(backend, "")).toEqual(before);

  const manifest = { ...smallNovelManifest(), id: "longbook_a", title: "灯塔" };
  // Written behind the repository's back, so the registry still holds the old title until the
  // refresh.
  await backend.write(`${files}/quillmere.json`, JSON.stringify(manifest));
  await registries.refreshLongProject("longbook_a");
  const { registry, warnings } = await start(device);
  // longbook_a stays first. Merely appending the refreshed entry to the others would have put
  // longbook_b ahead of it.
  expect(registry.longProjects.projects.map(({ title }) => title)).toEqual(["灯塔", "守塔人"]);
  expect(warnings).toEqual([]);
});
