import { composeApp } from "@/application/compose";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { memoryPlatform } from "@/platform/memory/memory-platform";
import type { DeviceFiles } from "@/platform/platform";
import { novelSeed, novelsOn, openedDocument } from "./novel-storage";
import { smallNovelManifest } from "./small-novel-manifest";
import { textsIn } from "./storage";

interface OpenNovel {
  readonly novel: LongWorkspaceIndex;
  /** The document that the app opens with. */
  readonly documentId: string;
  /** What documents hold, by their ids; the others hold their own id. */
  readonly texts: Readonly<Record<string, string>>;
}

/** Puts a novel on a device, so that the app there opens it at one of its documents. */
export async function writeOpenNovel(files: DeviceFiles, open: OpenNovel): Promise<void> {
  const workspace = await workspaceTexts(open);
  // A large novel has tens of thousands of files, and few of them are ever opened.
  const isNeeded = ([path]: readonly [string, string]) =>
    !/\/long\/(chapters|continuity|ledger)\//.test(path) ||
    [...Object.keys(open.texts), open.documentId].some((id) =>
      path.endsWith(openedDocument(open.novel, id).documentPath),
    );
  const isLarge = open.novel.chapters.length > 100;
  for (const [path, text] of isLarge ? workspace.filter(isNeeded) : workspace) {
    await files.writeText(`quillmere-v1/${path}`, text);
  }
}

async function workspaceTexts({ novel, documentId, texts }: OpenNovel) {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const { novels, backend } = novelsOn(device);
  const seed = novelSeed({ ...smallNovelManifest(), id: novel.bookId }, novel);
  const files = new Map(seed.files);
  for (const [id, text] of Object.entries(texts)) {
    files.set(openedDocument(novel, id).documentPath, text);
  }
  await novels.create({ ...seed, files });
  const app = composeApp(device).getState();
  await app.initialize();
  await app.selectWorkspaceDocument(openedDocument(novel, documentId));
  return Object.entries(await textsIn(backend));
}
