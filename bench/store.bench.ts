import { composeApp } from "@/application/compose";
import type { AppStore } from "@/application/store";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import { generatedNovel } from "../tests/support/works/novel";
import { writeOpenNovel } from "../tests/support/works/open-novel";
import type { Bench } from "./run";

const KEYS = 1000;

/** What the store costs a keystroke, and what a start costs, in a novel of 3,000 chapters. */
const store: Bench = async (compare) => {
  const novelDisk = await diskWithNovel();
  const novel = await opened(novelDisk);
  const story = composeApp(memoryPlatform());
  await story.getState().initialize();
  await story.getState().createWorkspace({ workspaceType: "short", title: "雨夜" });

  await compare({
    what: "the store takes 1,000 keystrokes",
    ours: ["novel of 3,000 chapters", () => typeInto(novel)],
    beside: ["short story", () => typeInto(story)],
  });
  await compare({
    what: "start the app over the memory files",
    ours: ["novel of 3,000 chapters", () => opened(novelDisk)],
    beside: ["nothing yet", () => opened(new MemoryDisk())],
  });
};

async function diskWithNovel(): Promise<MemoryDisk> {
  const disk = new MemoryDisk();
  const device = memoryPlatform({ disk });
  await device.claimWorkspace();
  const novel = generatedNovel();
  const documentId = `file_${novel.chapters[2900]?.chapterCardId}:body`;
  await writeOpenNovel(device.files, { novel, documentId, texts: { [documentId]: "他推开门。" } });
  return disk;
}

async function opened(disk: MemoryDisk): Promise<AppStore> {
  const app = composeApp(memoryPlatform({ disk: disk.afterPowerCut() }));
  await app.getState().initialize();
  return app;
}

function typeInto(app: AppStore): void {
  for (let key = 0; key < KEYS; key += 1) app.getState().updateDocument(`他推开门。${key}`);
}

export default store;
