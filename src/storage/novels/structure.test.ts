/*
 * Runs the structure operations of a novel against in-memory storage and checks both the snapshots
 * they return and the files they leave behind. Each test calls appWithNovel for a new device
 * holding the same seeded novel, so no test sees the writes of another. A test first reads the
 * current revision and then passes it to the edit, since the edit is meant for exactly that state
 * of the index.
 */
import { expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import { textsIn } from "../../../tests/support/storage/files";
import { novelSeed, novelsOn } from "../../../tests/support/storage/novels";
import { smallNovel } from "../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../tests/support/works/small-novel-manifest";

const INDEX = smallNovel();
const MANIFEST = smallNovelManifest();
const ID = INDEX.bookId;
const OTHER_ID = "longbook_other";

test("the writing context may have 10,000 characters and leaves the structure as it is", async () => {
  const { novels } = await appWithNovel();
  const { revision } = await novels.loadStructure(ID);
  // The sign lies outside the basic plane, so this text has 20,000 UTF-16 units but 10,000
  // characters. A limit measured with `length` would refuse it.
  const longest = "𠮷".repeat(10_000); // two units each
  expect(await novels.saveAgentsMd(ID, revision, longest)).toMatchObject({
    revision,
    agentsMd: longest,
  });
  // The first save left the revision unchanged, so it still fits here and the refusal comes from
  // the one character too many.
  await expect(novels.saveAgentsMd(ID, revision, `${longest}。`)).rejects.toThrow(
    "长篇上下文最多支持 10000 个字符。",
  );
  // Renaming moves the revision on. The empty text that follows is within the limit, so only the
  // outdated revision can cause the refusal.
  await novels.rename(ID, "新名");
  await expect(novels.saveAgentsMd(ID, revision, "")).rejects.toThrow(
    "长篇结构已在其他操作中更新，请刷新后重试。",
  );
});

test("another novel's worldbuilding is copied, texts and all, in place of the own", async () => {
  const { novels, backend } = await appWithNovel();
  // The second novel has the same content under another id, so the copied texts can be compared
  // with the known seed texts.
  await novels.create({
    ...novelSeed({ ...MANIFEST, id: OTHER_ID }, { ...INDEX, bookId: OTHER_ID }),
    initialDocument: { ...novelSeed(MANIFEST, INDEX).initialDocument, projectId: OTHER_ID },
  });
  const { revision } = await novels.loadStructure(ID);
  const { worldbuilding } = await novels.syncWorldbuilding(ID, revision, OTHER_ID);
  expect(worldbuilding).toMatchObject([
    { id: expect.stringMatching(/^world_operation_\w+_1$/), title: "势力" },
    { id: expect.stringMatching(/^world_operation_\w+_2$/), title: "地理", itemCount: 2 },
  ]);
  // Titles in the snapshot would also match if only the index had been copied. Reading the folder
  // proves that the files came along and that those of world_1 and world_2 are gone.
  const texts = await textsIn(backend, `catalog-projects/long-books/${ID}/long/worldbuilding`);
  expect(Object.keys(texts).some((path) => /world_[12]\//.test(path))).toBe(false);
  expect(Object.values(texts)).toEqual([
    "file_world_1:content",
    "file_world_2:overview",
    "file_worlditem_1:content",
    "file_worlditem_2:content",
  ]);
});

test("a list that becomes one text keeps the names of its items, each once", async () => {
  const { novels, backend } = await appWithNovel();
  const folder = `catalog-projects/long-books/${ID}/long/worldbuilding/world_2`;
  const { index } = await novels.load(ID);
  const category = index.worldbuilding[1];
  const items = category?.format === "list" ? category.items : [];
  const overview = category?.format === "list" ? category.overview : undefined;
  // The first text goes to the overview and holds just its heading, the second repeats the item's
  // name as a heading, and the third is empty. Together they cover a dropped introduction, a
  // dropped duplicate heading and an item without text.
  const texts = ["# 地理\n\n", "# 北境\n\n终年有雪。", ""];
  for (const [at, file] of [overview, ...items.map((item) => item.file)].entries()) {
    await backend.write(`catalog-projects/long-books/${ID}/${file?.path}`, texts[at] ?? "");
  }
  await novels.mutateStructure(ID, index.updatedAt, {
    type: "update-worldbuilding",
    categoryId: "world_2",
    title: "地理",
    format: "text",
  });
  expect(await textsIn(backend, folder)).toEqual({
    [`${folder}/content.md`]: "# 地理\n\n## 北境\n\n终年有雪。\n\n---\n\n## 南海\n",
  });
});

test("when a recorded chapter goes, the ledger steps back to the commit before it", async () => {
  const { novels } = await appWithNovel();
  const { revision } = await novels.loadStructure(ID);
  const { chapterCards } = await novels.mutateStructure(ID, revision, {
    type: "delete-chapter",
    chapterCardId: "chapter_3",
    expectedTitle: "第3章",
    expectedPrimaryArcId: "arc_1",
  });
  expect(chapterCards.map(({ id }) => id)).not.toContain("chapter_3");
  const { ledger } = (await novels.load(ID)).index;
  // toMatchObject also compares the length of an array, so this fails if a second commit is left
  // in the ledger.
  expect(ledger).toMatchObject({
    committedThroughChapterId: "chapter_1",
    commits: [{ id: "commit_1" }],
  });
});

async function appWithNovel() {
  const device = memoryPlatform();
  // The workspace is claimed before the novel is created, as creation already writes to the
  // device.
  await device.claimWorkspace();
  const app = novelsOn(device);
  await app.novels.create(novelSeed(MANIFEST, INDEX));
  return app;
}
