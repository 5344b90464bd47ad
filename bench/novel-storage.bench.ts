import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { projectLongWorkspaceTree } from "@/domain/novels/novel-tree";
import { createLongProjectTemplate } from "@/domain/templates/novel-template";
import { memoryPlatform } from "@/platform/memory/memory-platform";
import { projectRootPath } from "@/storage/files/project-paths";
import { generatedChapterText, generatedNovel } from "../tests/support/novel";
import { novelsOn } from "../tests/support/novel-storage";
import type { Bench } from "./run";

const SAVES = 500;
const BEGUN = Date.parse("2026-02-02T08:00:00.000Z");

/** What an author waits for who has 3,000 chapters, and what one with 300 waits for. */
const novelStorage: Bench = async (compare) => {
  const [large, small] = [await novelOf(3000), await novelOf(300)];

  await compare({
    what: `save a chapter ${SAVES} times while typing`,
    ours: ["in a novel", () => large.type()],
    beside: ["verified writes of the same texts", () => large.typeBare()],
  });
  const deeds = [
    ["open another chapter", "openNext"],
    ["save a chapter with the index, once a minute", "saveWithIndex"],
    ["rename a chapter", "renameChapter"],
    ["open the novel at the start", "start"],
    ["load it again", "load"],
    ["show its tree anew", "showTree"],
  ] as const;
  for (const [what, deed] of deeds) {
    await compare({
      what,
      ours: ["in 3,000 chapters", () => large[deed]()],
      beside: ["in 300", () => small[deed]()],
    });
  }
};

async function novelOf(chapters: number) {
  const device = memoryPlatform();
  await device.claimWorkspace();
  let time = BEGUN;
  const now = () => new Date(time).toISOString();
  const { novels, backend, writer } = novelsOn(device, now);

  const index = generatedNovel({ chapters, volumes: chapters / 100, recorded: chapters - 10 });
  const projectId = index.bookId;
  const root = projectRootPath("long", projectId);
  const { manifest } = createLongProjectTemplate({
    projectId,
    title: "长",
    genre: "长",
    now: now(),
  });
  await backend.write(`${root}/quillmere.json`, JSON.stringify(manifest));
  await backend.write(`${root}/long/index.json`, JSON.stringify(index));
  for (let chapter = 1; chapter <= chapters; chapter += 1) {
    const { documentPath } = body(index, chapter);
    await backend.write(`${root}/${documentPath}`, generatedChapterText(chapter));
  }

  const written = body(index, chapters);
  const text = generatedChapterText(chapters);
  let count = 0;
  await novels.writeDocument(written, text.concat("…"));
  return {
    async type() {
      for (let save = 0; save < SAVES; save += 1) {
        count += 1;
        await novels.writeDocument(written, text + count);
      }
    },
    async typeBare() {
      for (let save = 0; save < SAVES; save += 1) {
        count += 1;
        await writer.write(`${root}/${written.documentPath}`, text + count);
      }
    },
    async openNext() {
      count += 1;
      await novels.readDocument(body(index, (count % chapters) + 1));
    },
    async saveWithIndex() {
      time += 60_000;
      count += 1;
      await novels.writeDocument(written, text + count);
    },
    async renameChapter() {
      count += 1;
      const { revision, chapterCards } = await novels.loadStructure(projectId);
      const card = chapterCards.at(-2);
      if (!card) throw new Error("The novel has no such chapter.");
      await novels.mutateStructure(projectId, revision, {
        type: "update-chapter",
        chapterCardId: card.id,
        expectedTitle: card.title,
        expectedPrimaryArcId: card.primaryArcId,
        title: `标题 ${count}`,
        primaryArcId: card.primaryArcId,
      });
    },
    start: () => novelsOn(device, now).novels.load(projectId),
    load: () => novels.load(projectId),
    async showTree() {
      const novel = await novels.load(projectId);
      projectLongWorkspaceTree(novel.manifest, { ...novel.index });
    },
  };
}

function body({ bookId, chapters }: LongWorkspaceIndex, chapter: number) {
  const file = chapters[chapter - 1]?.body;
  if (!file) throw new Error(`The novel has no chapter ${chapter}.`);
  return {
    projectId: bookId,
    workspaceType: "long",
    documentId: file.id,
    documentPath: file.path,
    title: `第 ${chapter} 章`,
  } as const;
}

export default novelStorage;
