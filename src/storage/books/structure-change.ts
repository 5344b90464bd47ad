import type { BookProjectManifest } from "@/domain/books/manifest";
import type { WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectFilePath } from "@/storage/files/layout/project-paths";
import type { BookManifests } from "./manifests";

export interface BookStructureFiles {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly manifests: BookManifests;
}

/** A book's new manifest, with the documents that it adds and removes. */
export interface BookStructureChange {
  readonly before: BookProjectManifest;
  readonly after: BookProjectManifest;
  readonly texts: readonly NewText[];
  readonly dropped: readonly WorkspaceDocumentReference[];
}

interface NewText {
  readonly document: WorkspaceDocumentReference;
  readonly text: string;
  /** What the document held; a new one has none. */
  readonly former?: string;
}

/**
 * The manifest is the commit point. New files are written before it and removed files are deleted
 * after it, so a crash leaves at most an unreferenced file.
 */
export async function commitStructureChange(
  files: BookStructureFiles,
  { before, after, texts, dropped }: BookStructureChange,
): Promise<BookProjectManifest> {
  const { backend, writer, manifests } = files;
  try {
    for (const { document, text } of texts) await writer.write(bookPath(after, document), text);
    await manifests.write(after); // commit point
  } catch (failure) {
    await undo(files, before, texts).catch(() => {}); // the first failure is the one reported
    throw failure;
  }
  await Promise.allSettled(dropped.map((document) => backend.delete(bookPath(before, document))));
  return after;
}

/** A failed write may have landed, so no file is deleted that the stored manifest may name. */
async function undo(
  { backend, writer, manifests }: BookStructureFiles,
  before: BookProjectManifest,
  texts: readonly NewText[],
): Promise<void> {
  const stored = await manifests.load(before.bookType, before.id);
  if (stored.revision !== before.revision) return;
  for (const { document, former } of texts) {
    const path = bookPath(before, document);
    await (former === undefined ? backend.delete(path) : writer.write(path, former));
  }
}

export function bookPath(
  { bookType, id }: BookProjectManifest,
  { path }: WorkspaceDocumentReference,
): string {
  return projectFilePath(bookType, id, path);
}
