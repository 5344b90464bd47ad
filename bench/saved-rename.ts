import { GCProfiler, getHeapStatistics, setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles } from "@/platform/platform";
import { utf8Files } from "../tests/support/disk/utf8-files";
import { conversationWithReply } from "../tests/support/storage/stored-proposals";
import { appStorageOn } from "../tests/support/storage/workspace";
import { generatedChapterText, generatedNovel } from "../tests/support/works/novel";
import { writeOpenNovel } from "../tests/support/works/open-novel";
import type { Task } from "./compare";

/**
 * The novel of 3,000 chapters on files that cross as UTF-8, with the baseline for everything that
 * reads or writes its index. The last chapter is open; the conversation holds a reply of "run_1".
 */
export async function largeNovel(asOnDevice: (memory: DeviceFiles) => DeviceFiles = utf8Files) {
  const chapters = 3000;
  const memory = memoryPlatform();
  const device = { ...memory, files: asOnDevice(memory.files) };
  await device.claimWorkspace();
  const novel = generatedNovel({ chapters, volumes: chapters / 100, recorded: chapters - 10 });
  const text = generatedChapterText(chapters);
  const texts = Object.fromEntries(novel.chapters.map(({ body }) => [body.id, text]));
  const documentId = `file_chapter_${chapters}:body`;
  await writeOpenNovel(device.files, { novel, documentId, texts });
  const projectId = novel.bookId;
  const storage = appStorageOn(device);
  await storage.workspace.bootstrap();
  await storage.conversations.replaceForSync(
    "long",
    projectId,
    (await storage.conversations.readForSync("long", projectId)).raw,
    conversationWithReply(),
  );

  let renames = 0;
  async function savedRename(): Promise<void> {
    const { revision, chapterCards } = await storage.changes.loadLongStructure(projectId);
    const card = chapterCards.at(-5);
    if (!card) throw new Error("The novel has no such chapter.");
    renames += 1;
    await storage.changes.mutateLongStructure(projectId, revision, {
      type: "update-chapter",
      chapterCardId: card.id,
      expectedTitle: card.title,
      expectedPrimaryArcId: card.primaryArcId,
      title: `标题 ${renames}`,
      primaryArcId: card.primaryArcId,
    });
  }
  return { device, storage, projectId, documentId, text, savedRename };
}

/** By how many MB a task raises the heap at most, garbage not yet collected included. */
export async function peakHeap(task: Task): Promise<number> {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
  const before = getHeapStatistics().used_heap_size;
  const profiler = new GCProfiler();
  profiler.start();
  await task();
  // The heap is fullest just before a collection, or at the end.
  const sizes = profiler
    .stop()
    .statistics.map(({ beforeGC }) => beforeGC.heapStatistics.usedHeapSize);
  return (Math.max(getHeapStatistics().used_heap_size, ...sizes) - before) / 1e6;
}
