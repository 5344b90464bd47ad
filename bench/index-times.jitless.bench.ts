import type { DeviceFiles } from "@/platform/platform";
import { utf8Files } from "../tests/support/disk/utf8-files";
import { openedDocument } from "../tests/support/storage/novels";
import { generatedNovel } from "../tests/support/works/novel";
import { returningFiles, watchThread } from "./longest-stretch";
import type { Bench } from "./run";
import { largeNovel } from "./saved-rename";

const CHAPTERS = 3000;
const WRITES = 3;

/**
 * The write that follows ten idle seconds after typing, of the times of what was saved. Of interest is
 * how long it keeps letters from appearing, also in its first run since the start.
 */
const indexTimes: Bench = async () => {
  console.table({
    ...(await idleWrites("script alone", returningFiles)),
    // A phone reads and decodes the index in another thread, and Node in this one.
    ...(await idleWrites("with its files", (files) => returningFiles(utf8Files(files)))),
  });
};

async function idleWrites(what: string, asOnDevice: (memory: DeviceFiles) => DeviceFiles) {
  const { storage, text } = await largeNovel(asOnDevice);
  const novel = generatedNovel({ chapters: CHAPTERS, volumes: CHAPTERS / 100 });
  const rows: Record<string, object> = {};
  for (let write = 1; write <= WRITES; write += 1) {
    // Each time another chapter: the time of one that is less than a minute old is left alone.
    const chapter = openedDocument(novel, `file_chapter_${CHAPTERS - write}:body`);
    await storage.documents.save(chapter, `${text}灯灭了。`);
    const { ms, longestMs } = await watchThread(async () => {
      await storage.documents.prepareTimes();
      await storage.documents.refreshTimes();
    });
    const name = `${write === 1 ? "first write since the start" : `write ${write}`}, ${what}`;
    rows[name] = { ms: Math.round(ms), longestMs: Math.round(longestMs) };
  }
  return rows;
}

export default indexTimes;
