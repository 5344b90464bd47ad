import { QuillmereError } from "@/domain/core/app-error";
import { workspaceTitleSchema } from "@/domain/core/field-schemas";
import { parse, safeParse } from "@/domain/core/schema";
import type { WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import { type BookProjectManifest, bookProjectManifestSchema } from "./manifest";

/** The book after a change: one revision on, and checked as a whole. */
export function revisedBook(
  manifest: BookProjectManifest,
  now: string,
  changes: Partial<BookProjectManifest>,
): BookProjectManifest {
  const revised = {
    ...manifest,
    ...changes,
    revision: manifest.revision + 1,
    updatedAt: now,
  };
  parse(bookProjectManifestSchema, revised);
  return revised;
}

export function refusal(message: string): QuillmereError {
  return new QuillmereError("configuration", message);
}

/** The title as it is kept, unless it is blank or too long. */
export function checkedTitle(wanted: string, refusalText: string): string {
  const title = safeParse(workspaceTitleSchema, wanted);
  if (!title.success) throw refusal(refusalText);
  return title.output;
}

/** The reference of a document whose file is still to be made. */
export function newDocument(
  id: string,
  title: string,
  path: string,
  now: string,
): WorkspaceDocumentReference {
  return { id, title, path, createdAt: now, updatedAt: now };
}

export function withDocument(
  documents: readonly WorkspaceDocumentReference[],
  changed: WorkspaceDocumentReference,
): readonly WorkspaceDocumentReference[] {
  return documents.map((document) => (document.id === changed.id ? changed : document));
}

/** Numbers the entries 1, 2, 3 and so on, as they stand. */
export function numbered<T extends { readonly order: number }>(entries: readonly T[]): T[] {
  return entries.map((entry, place) =>
    entry.order === place + 1 ? entry : { ...entry, order: place + 1 },
  );
}
