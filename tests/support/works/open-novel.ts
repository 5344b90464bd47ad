import type { Conversation } from "@/domain/conversation/conversation";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { DeviceFiles } from "@/platform/platform";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import { selectedSession, WORKSPACE_SESSION_FILE } from "@/storage/workspace/session";
import { openedDocument } from "../storage/novels";
import { WRITTEN_AT } from "./small-novel";
import { smallNovelManifest } from "./small-novel-manifest";

export interface OpenNovel {
  readonly novel: LongWorkspaceIndex;
  /** The document that the app opens with. */
  readonly documentId: string;
  /** What documents hold, by their ids. The others have no files: a large novel would take minutes. */
  readonly texts: Readonly<Record<string, string>>;
  readonly conversation?: Conversation;
}

/** Puts a novel on a device, so that the app there opens it at one of its documents. */
export async function writeOpenNovel(
  files: DeviceFiles,
  { novel, documentId, texts, conversation }: OpenNovel,
): Promise<void> {
  const write = (path: string, text: string) => files.writeText(`quillmere-v1/${path}`, text);
  const root = projectRootPath("long", novel.bookId);
  await write(
    `${root}/quillmere.json`,
    JSON.stringify({ ...smallNovelManifest(), id: novel.bookId }),
  );
  await write(`${root}/long/index.json`, JSON.stringify(novel));
  for (const { id, path } of collectLongWorkspaceFileReferences(novel)) {
    const text = texts[id];
    if (text !== undefined) await write(`${root}/${path}`, text);
  }
  if (conversation) await write(`${root}/conversation.json`, JSON.stringify(conversation));
  const session = selectedSession(openedDocument(novel, documentId), WRITTEN_AT);
  await write(WORKSPACE_SESSION_FILE, JSON.stringify(session));
}
