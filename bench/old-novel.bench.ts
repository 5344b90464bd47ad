import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import { ensureDesktopLongProject } from "@/storage/novels/opening";
import { novelsOn } from "../tests/support/storage/novels";
import { OLD_NOVEL_ID, oldNovel } from "../tests/support/works/old-novel";
import type { Bench } from "./run";

const ROOT = `catalog-projects/long-books/${OLD_NOVEL_ID}`;

/** What the first opening of a novel costs that an earlier version has written. */
const oldNovelOpening: Bench = async (compare) => {
  const texts = oldNovel(2, { chapters: 1000, recorded: [] });
  const disk = new MemoryDisk();
  const { backend } = await novelsIn(disk);
  for (const [path, text] of texts) await backend.write(`${ROOT}/${path}`, text);

  await compare({
    what: "bring 1,000 chapters from the old format to today's",
    ours: [
      "opening the novel",
      async () => ensureDesktopLongProject(await novelsIn(disk.afterPowerCut()), ROOT),
    ],
    beside: [
      "verified writes of its texts",
      async () => {
        const { writer } = await novelsIn(new MemoryDisk());
        for (const [path, text] of texts) await writer.write(`${ROOT}/${path}`, text);
      },
    ],
  });
};

async function novelsIn(disk: MemoryDisk) {
  const device = memoryPlatform({ disk });
  await device.claimWorkspace();
  return novelsOn(device);
}

export default oldNovelOpening;
