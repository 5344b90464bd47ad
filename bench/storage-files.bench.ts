import { memoryPlatform } from "@/platform/memory/platform";
import { LongProjectTransactions } from "@/storage/files/transactions/long-project-transactions";
import { storageOn } from "../tests/support/storage/files";
import type { Bench } from "./run";

const SAVES = 2000;
const CHAPTER = "她推开门，雨还没有停。".repeat(500);

/** The overhead of atomic, verified writes over the device's plain ones. */
const storageFiles: Bench = async (compare) => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const { files } = device;
  const storage = storageOn(device);
  const transactions = new LongProjectTransactions(storage);

  async function saveBare(path: string, text: string): Promise<void> {
    await files.writeText(`${path}.tmp`, text);
    await files.readText(`${path}.tmp`);
    await files.move(`${path}.tmp`, path);
    await files.readText(path);
  }

  await compare({
    what: `save a chapter ${SAVES} times`,
    ours: ["verified", () => times((count) => storage.writer.write("a/b.md", CHAPTER + count))],
    beside: [
      "bare writes, moves and reads",
      () => times((count) => saveBare("c/d.md", CHAPTER + count)),
    ],
  });
  await compare({
    what: `save a chapter, its index and manifest ${SAVES} times`,
    ours: [
      "all or nothing",
      () =>
        times((count) => transactions.commitLongProjectFiles("novel", novelFiles(CHAPTER + count))),
    ],
    beside: [
      "verified one by one",
      () =>
        times(async (count) => {
          for (const [path, text] of novelFiles(CHAPTER + count)) {
            await storage.writer.write(`other/${path}`, text);
          }
        }),
    ],
  });
};

function novelFiles(chapter: string): ReadonlyMap<string, string> {
  return new Map([
    ["long/chapters/one/body.md", chapter],
    ["long/index.json", "{}"],
    ["quillmere.json", "{}"],
  ]);
}

async function times(save: (count: number) => Promise<unknown>): Promise<void> {
  for (let count = 0; count < SAVES; count += 1) await save(count);
}

export default storageFiles;
