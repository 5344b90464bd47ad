import { QuillmereError } from "@/domain/core/app-error";
import { oncePer } from "@/domain/core/once-per";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { continuityFilesOf, type LongChapterFiles } from "./chapters";
import { collectLongWorkspaceFileReferences } from "./file-references";
import type { LongWorkspaceFileReference } from "./long-files";
import type { LongWorkspaceIndex } from "./long-index";
import type { LongProjectManifest } from "./long-manifest";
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
 * Whether the ledger has moved on from a chapter. Only the last chapter of its latest commit can
 * still change what it hands to the next one.
 */
export function isLongChapterContinuityReadOnly(
  { ledger }: LongWorkspaceIndex,
  { chapterCardId, commitId }: LongChapterFiles,
): boolean {
  if (commitId === null) return false;
  const latest = ledger.commits.at(-1);
  return latest?.id !== commitId || latest.chapterCardId !== chapterCardId;
}

export function isLongWorkspaceDocumentReadOnly(
  index: LongWorkspaceIndex,
  selection: WorkspaceDocumentSelection,
): boolean {
  return refusalToWrite(index, selection) !== null;
}

export function assertLongWorkspaceDocumentWritable(
  index: LongWorkspaceIndex,
  selection: WorkspaceDocumentSelection,
): void {
  const refusal = refusalToWrite(index, selection);
  if (refusal !== null) throw new QuillmereError("storage", refusal);
}

function refusalToWrite(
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

/** Every save asks for the document that is being written: all are noted once for each index. */
export function novelDocument(
  index: LongWorkspaceIndex,
  documentId: string,
): NovelDocument | undefined {
  return documentsById(index).get(documentId);
}

const documentsById = oncePer((index: LongWorkspaceIndex) => {
  const documents = new Map<string, NovelDocument>();
  for (const file of collectLongWorkspaceFileReferences({ ...index, chapters: [] })) {
    documents.set(file.id, { file });
  }
  for (const chapter of index.chapters) {
    for (const file of [chapter.body, chapter.card, ...continuityFilesOf(chapter)]) {
      documents.set(file.id, { file, chapter });
    }
  }
  return documents;
});
