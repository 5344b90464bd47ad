import type {
  WorkspaceDocumentReference,
  WorkspaceDocumentSelection,
} from "@/domain/core/workspace-records";
import { type BookProjectManifest, bookFileReferences } from "./manifest";

/** What the app opens when the author chooses this document of a book. */
export function bookSelection(
  { id, bookType }: Pick<BookProjectManifest, "id" | "bookType">,
  document: WorkspaceDocumentReference,
): WorkspaceDocumentSelection {
  return {
    projectId: id,
    workspaceType: bookType,
    documentId: document.id,
    documentPath: document.path,
    title: document.title,
  };
}

/** The document that a selection opens, if the book still has it in the same place. */
export function findBookSelectionReference(
  manifest: BookProjectManifest,
  { projectId, workspaceType, documentId, documentPath }: WorkspaceDocumentSelection,
): WorkspaceDocumentReference | undefined {
  if (projectId !== manifest.id || workspaceType !== manifest.bookType) return undefined;
  return bookFileReferences(manifest).find(
    ({ id, path }) => id === documentId && path === documentPath,
  );
}
