import { memoryPlatform } from "@/platform/memory/platform";
import { LONG_PROJECT_REGISTRY_FILE } from "@/storage/workspace/registry-files";
import { registriesOn } from "../tests/support/storage/registries";
import { generatedNovel } from "../tests/support/works/novel";
import { smallBook } from "../tests/support/works/small-book";
import { smallNovelManifest } from "../tests/support/works/small-novel-manifest";
import type { Bench } from "./run";

const BOOKS = 17;
const NOVELS = 3;
const LIBRARIES = 50;
const ENTRIES = 200;
const TIME = "2026-01-01T08:00:00.000Z";

/** The cost of scanning every work and library, which each change of a work pays. */
const registries: Bench = async (compare) => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const { backend, writer, registries, coordinator } = registriesOn(device);
  const manifests: string[] = [];
  const put = async (folder: string, manifest: object) => {
    manifests.push(`${folder}/quillmere.json`);
    await backend.write(`${folder}/quillmere.json`, JSON.stringify(manifest));
  };

  for (let n = 1; n <= BOOKS; n += 1) {
    await put(`catalog-projects/books/book_${n}`, { ...smallBook(), id: `book_${n}` });
  }
  const novel = generatedNovel();
  for (let n = 1; n <= NOVELS; n += 1) {
    const [id, folder] = [`longbook_${n}`, `catalog-projects/long-books/longbook_${n}`];
    await put(folder, { ...smallNovelManifest(), id });
    await backend.write(`${folder}/long/index.json`, JSON.stringify({ ...novel, bookId: id }));
  }
  const entryFolders: string[] = [];
  for (let n = 1; n <= LIBRARIES; n += 1) {
    const folder = `catalog-projects/materials/素材${n}`;
    entryFolders.push(`${folder}/entries`);
    await put(folder, library(n));
    for (const { path } of library(n).entries) await backend.write(`${folder}/${path}`, "城");
  }

  await compare({
    what: "registries, nothing changed",
    ours: ["bootstrap", () => registries.bootstrap()],
    beside: [
      "asking for each manifest and each entry",
      async () => {
        for (const manifest of manifests) await backend.fileVersion(manifest);
        for (const folder of entryFolders) await backend.list(folder);
      },
    ],
  });

  let edits = 0;
  const renamed = "catalog-projects/long-books/longbook_1/quillmere.json";
  await compare({
    what: "registries after a novel of 3,000 chapters changed",
    ours: [
      "bootstrap",
      async () => {
        edits += 1;
        const manifest = { ...smallNovelManifest(), id: "longbook_1", title: `第${edits}稿` };
        await backend.write(renamed, JSON.stringify(manifest));
        await registries.bootstrap();
      },
    ],
    beside: [
      "reading and writing the registry's text",
      async () => {
        const stored = JSON.parse(await backend.read(LONG_PROJECT_REGISTRY_FILE));
        await writer.write("copy.json", JSON.stringify(stored, null, 2));
      },
    ],
  });

  const overview = { domain: "material", libraryId: "materiallib_1" } as const;
  await compare({
    what: "save a library's overview",
    ours: ["coordinator", () => coordinator.saveOverview({ ...overview, content: `${edits}` })],
    beside: ["two bootstraps", () => registries.bootstrap().then(() => registries.bootstrap())],
  });
};

function library(n: number) {
  return {
    schemaVersion: 1,
    revision: 0,
    title: `素材${n}`,
    createdAt: TIME,
    updatedAt: TIME,
    kind: "quillmere.material-library",
    id: `materiallib_${n}`,
    materialType: "long",
    materialKind: "mixed",
    parentGenre: "",
    subGenre: "",
    overview: "",
    entries: Array.from({ length: ENTRIES }, (_, i) => ({
      id: `entry_${n}_${i}`,
      title: `条目${i}`,
      path: `entries/entry_${n}_${i}.md`,
      createdAt: TIME,
      updatedAt: TIME,
      stageId: "other",
    })),
  };
}

export default registries;
