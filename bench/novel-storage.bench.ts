import { createShortProjectTemplate } from "@/domain/templates/book-template";
import { createLongProjectTemplate } from "@/domain/templates/novel-template";
import { memoryPlatform } from "@/platform/memory/platform";
import { selectionFilePath } from "@/storage/files/layout/project-paths";
import { storageOn } from "../tests/support/storage/files";
import { openedDocument } from "../tests/support/storage/novels";
import { appStorageOn, workspaceOn } from "../tests/support/storage/workspace";
import { generatedChapterText, generatedNovel } from "../tests/support/works/novel";
import { writeOpenNovel } from "../tests/support/works/open-novel";
import { WRITTEN_AT } from "../tests/support/works/small-novel";
import type { Bench } from "./run";

const SAVES = 500;
const OTHER_WORKS = 20;

/** What an author waits for who has 3,000 chapters beside other works, and one who has 300. */
const novelStorage: Bench = async (compare) => {
  const [large, small] = [await workspaceWith(3000), await workspaceWith(300)];

  await compare({
    what: `save a chapter ${SAVES} times while typing`,
    ours: ["in a novel", large.type],
    beside: ["verified writes of the same texts", large.typeBare],
  });
  const tasks = [
    ["open another chapter", "openNext"],
    ["store its time when the author rests", "rest"],
    ["rename a chapter, save it and build the drawer's tree", "renameChapter"],
    ["open the workspace at the start", "start"],
    ["load it again", "loadAgain"],
  ] as const;
  for (const [what, task] of tasks) {
    await compare({
      what,
      ours: ["in 3,000 chapters", large[task]],
      beside: ["in 300", small[task]],
      rounds: 15,
    });
  }
};

async function workspaceWith(chapters: number) {
  let time = Date.parse("2026-02-02T08:00:00.000Z");
  const memory = memoryPlatform();
  const device = { ...memory, clock: { ...memory.clock, now: () => time } };
  await device.claimWorkspace();
  await putOtherWorks(workspaceOn(device));

  const novel = generatedNovel({ chapters, volumes: chapters / 100, recorded: chapters - 10 });
  const text = generatedChapterText(chapters);
  const bodyOf = (chapter: number) => openedDocument(novel, `file_chapter_${chapter}:body`);
  const [written, read] = [bodyOf(chapters), bodyOf(1)];
  const texts = Object.fromEntries(novel.chapters.map(({ body }) => [body.id, text]));
  await writeOpenNovel(device.files, { novel, documentId: written.documentId, texts });

  const { workspace, documents, changes } = appStorageOn(device);
  await workspace.bootstrap();
  const { writer } = storageOn(device);
  const path = selectionFilePath(written);
  // Built beforehand, so that flattening the strings is not measured.
  const drafts = Array.from({ length: SAVES }, (_, save) =>
    generatedChapterText(chapters, 3000 + 5 * save),
  );
  let count = 0;
  const next = () => {
    count += 1;
    return count;
  };
  return {
    async type() {
      for (const draft of drafts) await documents.save(written, draft);
    },
    async typeBare() {
      for (const draft of drafts) await writer.write(path, draft);
    },
    openNext: () => documents.select(next() % 2 === 0 ? written : read),
    async rest() {
      time += 120_000;
      await documents.save(written, text + next());
      await documents.refreshTimes();
    },
    async renameChapter() {
      const { revision, chapterCards } = await changes.loadLongStructure(novel.bookId);
      const card = chapterCards.at(-2);
      if (!card) throw new Error("The novel has no such chapter.");
      await changes.mutateLongStructure(novel.bookId, revision, {
        type: "update-chapter",
        chapterCardId: card.id,
        expectedTitle: card.title,
        expectedPrimaryArcId: card.primaryArcId,
        title: `标题 ${next()}`,
        primaryArcId: card.primaryArcId,
      });
      await workspace.projects.reloadLongProject(novel.bookId, written);
    },
    start: () => workspaceOn(device).bootstrap(),
    loadAgain: () => workspace.bootstrap(),
  };
}

async function putOtherWorks(workspace: ReturnType<typeof workspaceOn>): Promise<void> {
  await workspace.bootstrap();
  for (let work = 1; work <= OTHER_WORKS; work += 1) {
    const input = { title: `作品 ${work}`, genre: "悬疑", now: WRITTEN_AT };
    await workspace.createProject(
      work % 4 === 0
        ? createLongProjectTemplate({ ...input, projectId: `longbook_${work}` })
        : createShortProjectTemplate({ ...input, projectId: `book_${work}` }),
    );
  }
}

export default novelStorage;
