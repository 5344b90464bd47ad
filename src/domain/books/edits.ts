import { QuillmereError } from "@/domain/core/app-error";
import { workspaceTitleSchema } from "@/domain/core/field-schemas";
import { parse, safeParse } from "@/domain/core/schema";
import type { WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import { type BookProjectManifest, bookProjectManifestSchema } from "./manifest";

/** Raises the revision of a changed book and validates it. */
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

/** Returns the trimmed title; fails when it is blank or too long. */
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

/** Renumbers the entries from 1, in list order. */
export function numbered<T extends { readonly order: number }>(entries: readonly T[]): T[] {
  return entries.map((entry, place) =>
    entry.order === place + 1 ? entry : { ...entry, order: place + 1 },
  );
}
