/*
 * Runs the book repository on an in-memory device and checks what is left in storage after each
 * operation. Creating and saving are repeated under injected faults, where the result must be the
 * old state or the new one. Other tests wrap the device files in a recorder and count reads and
 * changes, which pins down the cache and the saves that write nothing. The rest cover refused
 * input and folders whose manifest is missing, damaged or in the wrong place.
 */
import { describe, expect, test } from "vitest";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { memoryPlatform } from "@/platform/memory/platform";
import { faultyFiles, testEveryFault } from "../../../tests/support/disk/faults";
import { booksOn, newScript, newStory, seedOf } from "../../../tests/support/storage/books";
import { textsIn } from "../../../tests/support/storage/files";

const ROOT = "catalog-projects/books";

/**
 * The workspace is claimed before any repository is built on the device.
 */
async function emptyDevice() {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return device;
}

describe("a new work is there whole or not at all", () => {
  for (const newWork of [newStory, newScript]) {
    const template = newWork();
    testEveryFault(template.workspaceType, {
      async run(device) {
        const { books, writer } = booksOn(device);
        await books.create(seedOf(template));
        await writer.write("registry.json", "{}"); // secures the new folder as well
      },
      // An unconfirmed run may leave no work or the whole work; a confirmed one must leave the
      // work.
      async after(device, confirmed) {
        const { books, backend } = booksOn(device);
        const { manifests, warnings } = await books.scan();
        // A half-made folder must stay unnoticed, so even a run that was cut short may not produce
        // a warning.
        expect(warnings).toEqual([]);
        if (!confirmed && manifests.length === 0) return;
        expect(manifests).toEqual([template.manifest]);
        const written = await textsIn(backend, template.rootPath);
        // The conversation is split off because the loop below compares exact text, and this file
        // is only checked to be present in the template.
        const { "conversation.json": conversation, ...texts } = Object.fromEntries(template.files);
        expect(conversation).toBeDefined();
        for (const [path, text] of Object.entries(texts)) {
          expect(written[`${template.rootPath}/${path}`]).toBe(text);
        }
      },
    });
  }
});

describe("a new work is refused", () => {
  const seed = seedOf(newStory());
  // Copies the map before adding to it, so the seed shared by the rows below stays as it was.
  const withFile = (path: string) => ({ ...seed, files: new Map(seed.files).set(path, "") });
  const elsewhere: WorkspaceDocumentSelection = {
    ...seed.initialDocument,
    documentId: "doc_other",
  };
  // The rows spoil one thing each in a seed that is otherwise valid, and the message needs to
  // match only in part.
  test.each([
    ["of another type", { ...seed, workspaceType: "script" as const }, "Book seed type mismatch."],
    [
      "without its first document",
      { ...seed, initialDocument: elsewhere },
      "Initial document does",
    ],
    ["without a file it names", { ...seed, files: new Map() }, "missing required file: stages/"],
    ["with a record among its texts", withFile("conversation.json"), "overrides reserved file"],
    ["with a file outside its folder", withFile("../other.md"), "Unsafe workspace path"],
  ])("%s", async (_, refused, message) => {
    const { books, backend } = booksOn(await emptyDevice());
    await expect(books.create(refused)).rejects.toThrow(message);
    // No path is given here, so the whole store is compared: a refusal may leave neither a
    // folder's files nor a staged copy.
    expect(await textsIn(backend)).toEqual({});
  });

  test("in the place of another", async () => {
    const { books } = booksOn(await emptyDevice());
    await books.create(seed);
    await expect(books.create(seed)).rejects.toThrow(`already exists: ${ROOT}/book_rain`);
    expect((await books.scan()).manifests).toHaveLength(1);
  });
});

testEveryFault("a saved document holds its old text or its new one", {
  async before(device) {
    const { books } = booksOn(device);
    await books.create(seedOf(newStory()));
    await books.writeDocument(newStory().initialDocument, "雨下了一夜。");
  },
  run: (device) => booksOn(device).books.writeDocument(newStory().initialDocument, "天亮了。"),
  async after(device, confirmed) {
    const { content } = await booksOn(device).books.readDocument(newStory().initialDocument);
    // After a confirmed save only the new text will do; otherwise either text passes, but never a
    // mixture or an empty file.
    expect(confirmed ? ["天亮了。"] : ["天亮了。", "雨下了一夜。"]).toContain(content);
  },
});

test("saving touches the document alone, and not even that when its text is the same", async () => {
  const device = await emptyDevice();
  await booksOn(device).books.create(seedOf(newStory()));
  const files = faultyFiles(device.files);
  // The recorder is put around the files after the work was created, so the counts below cover the
  // two saves alone.
  const { books } = booksOn({ ...device, files });
  const selection = newStory().initialDocument;

  await books.writeDocument(selection, "雨");
  const place = `quillmere-v1/${ROOT}/book_rain/${selection.documentPath}`;
  expect(files.steps).toHaveLength(2); // written beside it, and moved over it
  expect(files.steps.every((step) => step.includes(place))).toBe(true);

  await books.writeDocument(selection, "雨");
  expect(files.steps).toHaveLength(2);
  // Both saves check the selection against the manifest, yet it is read once: the second check is
  // answered from the cache.
  expect(files.calls.filter((call) => /^readText .*quillmere\.json$/.test(call))).toHaveLength(1);
});

test("a document is found by its id and its place together", async () => {
  const { books } = booksOn(await emptyDevice());
  await books.create(seedOf(newStory()));
  const selection = newStory().initialDocument;
  const unknown = "Document selection is not present in the book manifest.";
  // The id is right and the path is not; the next call has it the other way round. Either mismatch
  // must be refused.
  const moved = { ...selection, documentPath: "stages/outline.md" };
  await expect(books.readDocument(moved)).rejects.toThrow(unknown);
  await expect(books.writeDocument({ ...selection, documentId: "doc_x" }, "")).rejects.toThrow(
    unknown,
  );
  const novel = { ...selection, workspaceType: "long" as const };
  await expect(books.writeDocument(novel, "")).rejects.toThrow(
    "Expected a short or script selection.",
  );
});

test("renaming changes the title alone", async () => {
  const { books } = booksOn(await emptyDevice());
  await books.create(seedOf(newScript()));
  await books.rename("script", "script_rain", "晴天");
  const { manifest } = newScript();
  // The whole manifest is compared, so nothing but the title and the revision may differ from the
  // template.
  const renamed = { ...manifest, title: "晴天", revision: 1 };
  expect(await books.loadManifest("script", "script_rain")).toEqual(renamed);
});

describe("looking through all works", () => {
  test("reads their manifests once, and no document", async () => {
    const device = await emptyDevice();
    const { manifest, ...story } = seedOf(newStory());
    for (let n = 1; n <= 20; n += 1) {
      // The project id changes here and in the manifest together, so that the first document still
      // points to its own work.
      const initialDocument = { ...story.initialDocument, projectId: `book_${n}` };
      const work = { ...story, manifest: { ...manifest, id: `book_${n}` }, initialDocument };
      await booksOn(device).books.create(work);
    }
    // Recording begins after the twenty works exist, and the repository built on it starts with an
    // empty cache.
    const files = faultyFiles(device.files);
    const { books } = booksOn({ ...device, files });
    const readSoFar = () => files.calls.filter((call) => call.startsWith("readText"));

    const { manifests } = await books.scan();
    expect(manifests).toHaveLength(20);
    expect(readSoFar()).toHaveLength(20);
    expect(readSoFar().every((call) => call.endsWith("/quillmere.json"))).toBe(true);

    await books.rename("short", "book_7", "晴天");
    // Taken after the rename, so that whatever the rename itself reads is not blamed on the second
    // scan.
    const read = readSoFar().length;
    const again = await books.scan();
    expect(readSoFar()).toHaveLength(read);
    // Compares by identity, position by position: nineteen manifests must be the very objects of
    // the first scan, and only book_7 may be a new one.
    expect(again.manifests.filter((known, n) => known !== manifests[n])).toHaveLength(1);
  });

  test("skips what is no work, and reports what can't be opened", async () => {
    const { books, backend } = booksOn(await emptyDevice());
    await books.create(seedOf(newStory()));
    const text = await backend.read(`${ROOT}/book_rain/quillmere.json`);
    // The copy is a valid manifest, but its id is book_rain while its folder is book_copy.
    await backend.write(`${ROOT}/book_copy/quillmere.json`, text);
    // The first 100 characters are no complete JSON, so this one must end up as a backup.
    await backend.write(`${ROOT}/book_torn/quillmere.json`, text.slice(0, 100));
    // Folders named as half created or half deleted are passed over without a warning, although
    // their manifests are valid.
    await backend.write(`${ROOT}/book_new.creating-op1/quillmere.json`, text);
    await backend.write(`${ROOT}/book_old.deleting-op1/quillmere.json`, text);
    await backend.write(`${ROOT}/notes.txt`, "");
    // A folder without a manifest counts as no work, and gets no warning either.
    await backend.ensureDirectory(`${ROOT}/book_empty`);

    const { manifests, warnings } = await books.scan();
    expect(manifests.map(({ id }) => id)).toEqual(["book_rain"]);
    expect([...warnings].sort()).toEqual([
      "作品目录 book_copy 与清单 ID book_rain 不一致，已跳过注册。",
      expect.stringContaining(`无效作品清单已备份：${ROOT}/book_torn/quillmere.json.corrupt-`),
    ]);
    const [backup] = await backend.list(`${ROOT}/book_torn`);
    // The backup holds the damaged text unchanged, so the author loses nothing by the scan.
    expect(await backend.read(backup?.path ?? "")).toBe(text.slice(0, 100));
  });
});

test("a manifest of another kind of work is set aside, not opened", async () => {
  const { books, backend } = booksOn(await emptyDevice());
  await books.create(seedOf(newScript()));
  // Puts a valid script where a short story is looked up, so the schema passes and the type check
  // has to catch it.
  await backend.move(`${ROOT}/script_rain`, `${ROOT}/book_rain`);
  const refusal = `Book manifest was invalid and moved to ${ROOT}/book_rain/quillmere.json.corrupt-`;
  await expect(books.loadManifest("short", "book_rain")).rejects.toThrow(refusal);
  // The first load moved the file away, so the second fails on a missing file and makes no further
  // backup.
  await expect(books.loadManifest("short", "book_rain")).rejects.toThrow(
    "无法读取本地工作区文件。",
  );
});
