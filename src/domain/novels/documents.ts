import { QuillmereError } from "@/domain/core/app-error";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { chapterFilesOf, type LongChapterFiles, placesOfChapterFiles } from "./chapters";
import type { LongWorkspaceFileReference } from "./files/long-files";
import { collectLongWorkspaceFileReferences } from "./files/references";
import { longLedgerCommitCheckpointChapterId } from "./ledger/commits";
import type { LongWorkspaceIndex } from "./long-index";
import type { LongProjectManifest } from "./long-manifest";
import { orderedLongChapters } from "./reading-order";
import { longStructureViews } from "./structure-views";

export const HISTORICAL_CONTINUITY_READ_ONLY_MESSAGE =
  "历史章节的连续性文件为只读，仅最新账本提交的末章可以继续修改。";
const VIEW_READ_ONLY_MESSAGE = "此内容为只读视图，不能直接修改或追加。";

/** What a selection opens: a file of the novel, or a view of something that its index holds. */
export function findLongSelectionReference(
  { id }: Pick<LongProjectManifest, "id">,
  index: LongWorkspaceIndex,
  { projectId, workspaceType, documentId, documentPath }: WorkspaceDocumentSelection,
): LongWorkspaceFileReference | undefined {
  if (workspaceType !== "long" || projectId !== id || !documentPath.endsWith(".md")) {
    return undefined;
  }
  const reference = isStructureView(documentId)
    ? longStructureViews(index).find((view) => view.id === documentId)
    : novelDocument(index, documentId)?.file;
  return reference?.path === documentPath ? reference : undefined;
}

/**
 * Whether a chapter's continuity files are read-only. Of the recorded chapters, only the latest
 * checkpoint keeps them writable.
 */
export function isLongChapterContinuityReadOnly(
  index: LongWorkspaceIndex,
  { chapterCardId, commitId }: LongChapterFiles,
): boolean {
  return commitId !== null && checkpointsInReadingOrder(index).at(-1)?.id !== chapterCardId;
}

/**
 * The last of them tells where the story stands. An earlier chapter may have been recorded after it,
 * or on another device.
 */
export const checkpointsInReadingOrder = memoizeWeakly(({ plot, ledger }: LongWorkspaceIndex) => {
  const checkpoints = new Set(ledger.commits.map(longLedgerCommitCheckpointChapterId));
  return orderedLongChapters({ plot }).filter(({ id }) => checkpoints.has(id));
});

export function assertLongWorkspaceDocumentWritable(
  index: LongWorkspaceIndex,
  selection: WorkspaceDocumentSelection,
): void {
  const refusal = refusalToWrite(index, selection);
  if (refusal !== null) throw new QuillmereError("storage", refusal);
}

export function refusalToWrite(
  index: LongWorkspaceIndex,
  { projectId, workspaceType, documentId, documentPath }: WorkspaceDocumentSelection,
): string | null {
  if (workspaceType !== "long" || projectId !== index.bookId) return null;
  if (isStructureView(documentId)) return VIEW_READ_ONLY_MESSAGE;
  const { file, chapter } = novelDocument(index, documentId) ?? {};
  const isSealed =
    chapter !== undefined &&
    file !== chapter.body &&
    file !== chapter.card &&
    file?.path === documentPath &&
    isLongChapterContinuityReadOnly(index, chapter);
  return isSealed ? HISTORICAL_CONTINUITY_READ_ONLY_MESSAGE : null;
}

function isStructureView(documentId: string): boolean {
  return documentId.startsWith("file_view:");
}

/** A file that the novel names, and the chapter that it belongs to. */
export interface NovelDocument {
  readonly file: LongWorkspaceFileReference;
  readonly chapter?: LongChapterFiles;
}

export function novelDocument(
  index: LongWorkspaceIndex,
  documentId: string,
): NovelDocument | undefined {
  return (
    chapterDocument(index.chapters, documentId) ?? documentsBesideChapters(index).get(documentId)
  );
}

/** Whether the document tells how the story stands after a chapter. */
export function isContinuityDocument(documentId: string): boolean {
  return documentId.startsWith(CHAPTER_FILE) && !/:(body|card)$/.test(documentId);
}

const CHAPTER_FILE = "file_chapter_";

/** The id of a chapter's file is "file_", the chapter's id, a colon and a role. */
function chapterDocument(
  chapters: readonly LongChapterFiles[],
  documentId: string,
): NovelDocument | undefined {
  if (!documentId.startsWith(CHAPTER_FILE)) return undefined;
  // Both the id and the role may hold colons of their own.
  for (const colon of documentId.matchAll(/:/g)) {
    const place = placesOfChapterFiles(chapters).get(documentId.slice("file_".length, colon.index));
    const chapter = chapters[place ?? -1];
    const file = chapter && chapterFilesOf(chapter).find(({ id }) => id === documentId);
    if (file) return { file, chapter };
  }
  return undefined;
}

const documentsBesideChapters = memoizeWeakly((index: LongWorkspaceIndex) => {
  const files = collectLongWorkspaceFileReferences({ ...index, chapters: [] });
  return new Map<string, NovelDocument>(files.map((file) => [file.id, { file }]));
});
