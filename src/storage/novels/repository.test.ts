/*
 * Checks the novel repository on an in-memory device, through the same calls that the app makes.
 * The fault tests share one pattern: `before` prepares the device, `run` does the work that may
 * fail, and `after` starts the app anew and looks at what is left. When `run` is confirmed the new
 * state is demanded; otherwise the old state is accepted too, but nothing in between. The other
 * tests use one repository throughout and count file calls, or compare results, to pin down
 * caching, delayed timestamps, read-only documents and scans. The helpers at the end create the
 * novel, restart the app and search for leftovers.
 */
import { expect, test } from "vitest";
import type { LongStructureMutation } from "@/domain/novels/changes/structure-mutations";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { WorkspaceStartupCleanup } from "@/storage/files/cleanup/startup-cleanup";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import {
  LONG_PROJECT_INTENT,
  LONG_PROJECT_STAGING,
} from "@/storage/files/transactions/long-project-intent";
import { faultyFiles, testEveryFault } from "../../../tests/support/disk/faults";
import { storageOn, textsIn } from "../../../tests/support/storage/files";
import { novelSeed, novelsOn, openedDocument } from "../../../tests/support/storage/novels";
import { smallNovel, WRITTEN_AT } from "../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../tests/support/works/small-novel-manifest";
import { reloadLongProject } from "./reload";

/**
 * The index lists chapter 5 as empty, although the seed's file holds a text. The first words
 * written to it therefore change its status, which takes the index along in the same write.
 */
const INDEX = smallNovel();
const ID = INDEX.bookId;
const ROOT = `catalog-projects/long-books/${ID}`;
/**
 * In the seed the text of this document is its own id, so a test can tell the untouched file by
 * `BODY.documentId`.
 */
const BODY = openedDocument(INDEX, "file_chapter_5:body");
const SEED = novelSeed(smallNovelManifest(), INDEX);

// An interrupted creation must not show up as a damaged novel either, so the scan has to be free
// of warnings in both outcomes.
testEveryFault("a new novel is there whole or not at all", {
  async run(device) {
    await createNovel(device);
    await storageOn(device).writer.write("registry.json", "{}"); // secures the new folder as well
  },
  after: async (device, confirmed) => {
    const { novels, backend } = await newStart(device);
    const { projects, warnings } = await novels.scan();
    expect(warnings).toEqual([]);
    const isThere = projects.length === 1;
    if (confirmed) expect(isThere).toBe(true);
    // Creating the same novel again has to succeed, so whatever the failed attempt left must not
    // block its folder.
    if (!isThere) await createNovel(device);
    const texts = await textsIn(backend, ROOT);
    // The three files beyond the seed's texts are the conversation, the index and the manifest.
    expect(Object.keys(texts)).toHaveLength(SEED.files.size + 3);
    expect(await novels.readDocument(BODY)).toMatchObject({ content: BODY.documentId });
  },
});

// The chapter goes from empty to written here, so its text and its status in the index have to
// agree after any fault: both new or both old.
testEveryFault("the first words of a chapter and its index entry are written atomically", {
  before: createNovel,
  run: (device) => novelsOn(device).novels.writeDocument(BODY, "雨停了。"),
  after: async (device, confirmed) => {
    const { novels } = await newStart(device);
    const { index } = await novels.load(ID);
    const { content, updatedAt } = await novels.readDocument(BODY);
    const isWritten = content === "雨停了。";
    if (confirmed) expect(isWritten).toBe(true);
    if (!isWritten) expect(content).toBe(BODY.documentId);
    // Chapter 5 is at position 4. The status is compared with the text that was found, not with
    // `confirmed`, so a half-applied write fails in either direction.
    expect(index.chapters[4]?.bodyStatus).toBe(isWritten ? "written" : "empty");
    expect(updatedAt).toBe(isWritten ? "2026-01-01T00:00:00.001Z" : WRITTEN_AT);
    await expectNothingLeft(device);
    // A recovered novel must also accept the next save, not just read correctly.
    await novels.writeDocument(BODY, "雨又下了起来。");
    expect(await novels.readDocument(BODY)).toMatchObject({ content: "雨又下了起来。" });
  },
});

// The chapter already has words before the fault, so its status stays the same and the save writes
// the document without the index. That is why no index entry or time is checked afterwards.
testEveryFault("a chapter that is being written holds its old text or its new one", {
  before: async (device) => {
    await createNovel(device);
    await novelsOn(device).novels.writeDocument(BODY, "雨停了。");
  },
  run: (device) => novelsOn(device).novels.writeDocument(BODY, "雨停了。她没有走。"),
  after: async (device, confirmed) => {
    const { novels } = await newStart(device);
    const { content } = await novels.readDocument(BODY);
    expect(confirmed ? ["雨停了。她没有走。"] : ["雨停了。", "雨停了。她没有走。"]).toContain(
      content,
    );
    await expectNothingLeft(device);
  },
});

// The first save may leave a transaction that recovery could finish at the next start. If it did
// so after the second save had gone through, the empty text would replace newer words.
testEveryFault("a save that failed half way never comes back over a later one", {
  before: async (device) => {
    await createNovel(device);
    await novelsOn(device).novels.writeDocument(BODY, "雨停了。");
  },
  run: async (device) => {
    const { novels } = novelsOn(device);
    // The failure is swallowed so that the second save runs in either case. Emptying a written
    // chapter changes its status, so this save is a transaction.
    await novels.writeDocument(BODY, "").catch(() => {}); // with the index: the chapter is empty
    await novels.writeDocument(BODY, "她没有走。");
  },
  after: async (device, confirmed) => {
    const { content } = await (await newStart(device)).novels.readDocument(BODY);
    // Unconfirmed, the fault may have struck before, between or after the two saves, so all three
    // texts are possible. Once the second save is confirmed, its text alone will do.
    expect(confirmed ? ["她没有走。"] : ["雨停了。", "", "她没有走。"]).toContain(content);
  },
});

/**
 * Turns a category with an overview and two items, each in its own file, into one text. The change
 * has to write a file, remove others and update the index together.
 */
const TO_ONE_TEXT: LongStructureMutation = {
  type: "update-worldbuilding",
  categoryId: "world_2",
  title: "山川",
  format: "text",
};

testEveryFault("a change of the structure moves all of its files or none", {
  before: createNovel,
  run: (device) => novelsOn(device).novels.mutateStructure(ID, INDEX.updatedAt, TO_ONE_TEXT),
  after: async (device, confirmed) => {
    const { novels, backend } = await newStart(device);
    const { revision } = await novels.loadStructure(ID);
    const isChanged = revision !== INDEX.updatedAt;
    if (confirmed) expect(isChanged).toBe(true);
    await expectNothingLeft(device);
    // The retry passes the revision that was just loaded, since a change is made against the
    // revision its caller has seen.
    if (!isChanged) await novels.mutateStructure(ID, revision, TO_ONE_TEXT);

    const texts = await textsIn(backend, `${ROOT}/long/worldbuilding/world_2`);
    // The whole folder is compared, so an old item file that was not deleted fails the test as
    // surely as a missing section does.
    expect(texts).toEqual({
      [`${ROOT}/long/worldbuilding/world_2/content.md`]:
        "# 山川\n\nfile_world_2:overview\n\n---\n\n## 北境\n\nfile_worlditem_1:content\n\n---\n\n## 南海\n\nfile_worlditem_2:content\n",
    });
  },
});

test("a scan of all novels while the author types costs neither a word nor the novel", async () => {
  const device = await deviceWithNovel();
  // The clock moves on by a minute at each call; `Date.UTC` carries minutes past 59 into the
  // hours, so it keeps rising.
  let minute = 0;
  // A minute between any two saves, so that the index follows each of them.
  const { novels } = novelsOn(device, () =>
    new Date(Date.UTC(2026, 1, 1, 0, minute++)).toISOString(),
  );
  // Each round saves and then flushes, so index commits keep changing the files that the scans are
  // reading.
  const typing = async () => {
    for (let count = 1; count <= 30; count += 1) {
      await novels.writeDocument(BODY, `第${count}句`);
      await novels.refreshDocumentTimes(ID);
    }
  };
  const looking = async () => {
    for (let count = 1; count <= 60; count += 1) {
      expect(await novels.scan()).toMatchObject({
        projects: [{ manifest: { id: ID } }],
        warnings: [],
      });
    }
  };
  // Two scanners run against one writer without a queue. A scan that met a manifest and an index
  // of different saves could otherwise report a warning or put a file aside.
  await Promise.all([typing(), looking(), looking()]);
  expect(await novels.readDocument(BODY)).toMatchObject({ content: "第30句" });
});

test("typing on writes the document alone; its time follows in a rest, once a minute", async () => {
  const device = await deviceWithNovel();
  let now = "2026-01-02T00:00:00.000Z";
  const files = faultyFiles(device.files);
  const { novels } = novelsOn({ ...device, files }, () => now);
  // Returns the file calls of this one save, cut from the running log by its length beforehand.
  const save = async (text: string) => {
    const before = files.calls.length;
    await novels.writeDocument(BODY, text);
    return files.calls.slice(before);
  };
  const revision = async () => (await novels.load(ID)).index.updatedAt;

  await save("雨停了。");
  expect(await revision()).toBe(now);
  const path = `quillmere-v1/${ROOT}/${BODY.documentPath}`;
  // The novel is cached by now, so loading it costs three lookups of file entries and reads
  // neither the manifest nor the index.
  const checkIndex = Array(3).fill(expect.stringMatching(/^entry /));
  // The order matters for a crash: the new text is flushed and read back under a temporary name
  // before it is moved over the old file, then flushed and read back once more.
  const onlyDocument = [
    ...checkIndex,
    `readText ${path}`,
    expect.stringMatching(/^writeText .*body\.md\.tmp-/),
    expect.stringMatching(/^flush .*body\.md\.tmp-/),
    expect.stringMatching(/^readText .*body\.md\.tmp-/),
    expect.stringMatching(/^move .*body\.md\.tmp-/),
    `flush ${path}`,
    `readText ${path}`,
  ];
  // This is 59.999 seconds after the revision of the first save, one millisecond short of a
  // minute, so the flush leaves the index alone.
  now = "2026-01-02T00:00:59.999Z";
  expect(await save("雨停了。她")).toEqual(onlyDocument);
  await novels.refreshDocumentTimes(ID);
  expect(await revision()).toBe("2026-01-02T00:00:00.000Z");

  now = "2026-01-02T00:01:00.000Z";
  expect(await save("雨停了。她没有走。")).toEqual(onlyDocument);
  // The same text again ends after the comparison with the stored one: nothing is written.
  expect(await save("雨停了。她没有走。")).toEqual([...checkIndex, `readText ${path}`]);
  expect(await revision()).toBe("2026-01-02T00:00:00.000Z");
  // Exactly a minute has passed, which is enough. The time is that of the flush, and it becomes
  // both the document's time and the novel's revision.
  await novels.refreshDocumentTimes(ID);
  expect(await novels.readDocument(BODY)).toMatchObject({ updatedAt: now });
  expect(await revision()).toBe(now);

  // A text of white space counts as empty. The status changes, so the index follows at once
  // without a flush.
  await save(" \n");
  expect((await novels.load(ID)).index.chapters[4]?.bodyStatus).toBe("empty");
});

test("a novel is read once, and again only where it has changed", async () => {
  const device = await deviceWithNovel();
  const files = faultyFiles(device.files);
  const { novels, backend } = novelsOn({ ...device, files });
  const readBy = async (task: () => Promise<unknown>) => {
    const before = files.calls.length;
    await task();
    // Keeps the file name of each `readText` call and drops other calls: a read of a path ending
    // in `/long/index.json` gives `index.json`.
    return files.calls.slice(before).flatMap((call) => /^readText .*\/(.+)$/.exec(call)?.[1] ?? []);
  };

  expect(await readBy(() => novels.load(ID))).toEqual(["quillmere.json", "index.json"]);
  expect(await readBy(() => novels.scan())).toEqual([]);
  await novels.rename(ID, "守塔的人");
  // The rename cached the records together with the versions of the files it wrote, so loading
  // them needs no reading.
  expect(await readBy(() => novels.load(ID))).toEqual([]);
  const { manifest, index } = await novels.load(ID);
  expect(manifest).toMatchObject({ title: "守塔的人", updatedAt: index.updatedAt });

  // The file is changed behind the repository's back, and with a byte order mark, which must not
  // stop the JSON from being parsed. The index is unchanged and comes from the cache.
  const edited = `\uFEFF${JSON.stringify({ ...manifest, title: "塔" })}`;
  await backend.write(`${ROOT}/quillmere.json`, edited);
  expect(await readBy(() => novels.load(ID))).toEqual(["quillmere.json"]);
  expect((await novels.load(ID)).manifest.title).toBe("塔");
});

test("what the ledger has sealed and what is only a view can't be written", async () => {
  const { novels } = novelsOn(await deviceWithNovel());
  const view = openedDocument(INDEX, "file_view:arc_1");
  expect(await novels.readDocument(view)).toMatchObject({ content: "# 入京\n\n\n\n\n" });
  await expect(novels.writeDocument(view, "")).rejects.toThrow(
    "此内容为只读视图，不能直接修改或追加。",
  );
  const sealed = openedDocument(INDEX, "file_chapter_3:handoff");
  await expect(novels.writeDocument(sealed, "改")).rejects.toThrow(
    "历史章节的连续性文件为只读，仅最新账本提交的末章可以继续修改。",
  );
  // Chapter 4's handoff can still be written where chapter 3's was refused, so the seal depends on
  // the chapter and not on the kind of file.
  await novels.writeDocument(openedDocument(INDEX, "file_chapter_4:handoff"), "改");
  // A known id with another path is refused: both have to match the index.
  const elsewhere = { ...BODY, documentPath: "long/elsewhere.md" };
  await expect(novels.writeDocument(elsewhere, "改")).rejects.toThrow("not present");
});

test("a scan names the novels that it can't open and leaves their files alone", async () => {
  const device = await deviceWithNovel();
  const { novels, backend } = novelsOn(device);
  const texts = await textsIn(backend, ROOT);
  // Copies the novel under another folder name. The manifest inside keeps the original id, which
  // is the mismatch the scan has to notice.
  const copyTo = async (folder: string) => {
    for (const [path, text] of Object.entries(texts)) {
      await backend.write(path.replace(ID, folder), text);
    }
  };
  await copyTo("longbook_copy");
  // A folder with `.creating-` in its name is an unfinished creation: the scan gives neither a
  // novel nor a warning for it.
  await copyTo("longbook_new.creating-op1");
  await backend.write("catalog-projects/long-books/longbook_torn/quillmere.json", "{");
  await backend.write("catalog-projects/long-books/longbook_torn/long/index.json", "{}");

  const before = await textsIn(backend);
  expect(await novels.scan()).toMatchObject({
    projects: [{ manifest: { id: ID } }],
    warnings: [
      `长篇目录 longbook_copy 与清单 ID ${ID} 不一致，已跳过注册。`,
      expect.stringMatching(/^无法读取长篇作品：longbook_torn：.*JSON/),
    ],
  });
  expect(await textsIn(backend)).toEqual(before);
  // Loading the copy by its folder name is stricter than scanning: the manifest with the foreign
  // id is moved aside and the call fails.
  await expect(novels.load("longbook_copy")).rejects.toThrow(
    /^Long project data was invalid and moved to .*\/longbook_copy\/quillmere\.json\.corrupt-/,
  );
});

test("after a change the drawer gets the novel again, with the document that is open", async () => {
  const { novels } = novelsOn(await deviceWithNovel());
  const reload = (selection: typeof BODY | null) =>
    reloadLongProject(
      {
        longProjects: novels,
        queue: new ProjectOperationQueue(),
        readDocument: (document) => novels.readDocument(document),
      },
      ID,
      selection,
    );
  const { summary, tree, document } = await reload(BODY);
  expect(summary).toMatchObject({ id: ID, rootPath: ROOT });
  expect(document).toMatchObject({
    selection: { ...BODY, title: "第5章" },
    content: BODY.documentId,
  });
  // A selection from another novel leaves the document null, though the novel itself is still
  // reloaded.
  expect((await reload({ ...BODY, projectId: "longbook_other" })).document).toBeNull();
  expect((await reload(null)).tree.children).toBe(tree.children); // nothing changed, nothing built
});

/**
 * The workspace is claimed before the first write to the device.
 */
async function deviceWithNovel(): Promise<Platform> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  await createNovel(device);
  return device;
}

function createNovel(device: Platform): Promise<void> {
  return novelsOn(device).novels.create({ ...SEED, index: parseLongWorkspaceIndex(INDEX) });
}

/**
 * Stands for a restart after a fault: the startup cleanup has finished before a test looks at the
 * files.
 */
async function newStart(device: Platform) {
  const app = novelsOn(device);
  const queue = new ProjectOperationQueue();
  await new WorkspaceStartupCleanup({ backend: app.backend, queue }).run();
  return app;
}

/**
 * Searches all paths on the device, not just the novel's folder, since intents, staged files and
 * temporary names may lie elsewhere.
 */
async function expectNothingLeft(device: Platform): Promise<void> {
  const paths = Object.keys(await textsIn(novelsOn(device).backend));
  const leftovers = [LONG_PROJECT_INTENT, `${LONG_PROJECT_STAGING}/`, ".tmp-", ".creating-"];
  expect(paths.filter((path) => leftovers.some((leftover) => path.includes(leftover)))).toEqual([]);
}
