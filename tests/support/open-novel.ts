import { composeApp } from "@/application/compose";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { memoryPlatform } from "@/platform/memory/memory-platform";
import type { DeviceFiles } from "@/platform/platform";
import { projectRootPath } from "@/storage/files/project-paths";
import { openedDocument } from "./novel-storage";
import { smallNovelManifest } from "./small-novel-manifest";
import { storageOn, textsIn } from "./storage";

interface OpenNovel {
  readonly novel: LongWorkspaceIndex;
  /** The document that the app opens with. */
  readonly documentId: string;
  /** What documents hold, by their ids. The others have no files: a large novel would take minutes. */
  readonly texts: Readonly<Record<string, string>>;
}

/** Puts a novel on a device, so that the app there opens it at one of its documents. */
export async function writeOpenNovel(
  files: DeviceFiles,
  { novel, documentId, texts }: OpenNovel,
): Promise<void> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const { backend } = storageOn(device);
  const root = projectRootPath("long", novel.bookId);
  const manifest = { ...smallNovelManifest(), id: novel.bookId };
  await backend.write(`${root}/quillmere.json`, JSON.stringify(manifest));
  await backend.write(`${root}/long/index.json`, JSON.stringify(novel));
  for (const [id, text] of Object.entries(texts)) {
    await backend.write(`${root}/${openedDocument(novel, id).documentPath}`, text);
  }
  const app = composeApp(device).getState();
  await app.initialize();
  await app.selectWorkspaceDocument(openedDocument(novel, documentId));
  for (const [path, text] of Object.entries(await textsIn(backend))) {
    await files.writeText(`quillmere-v1/${path}`, text);
  }
}
