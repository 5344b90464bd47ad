import { parse } from "@/domain/core/schema";
import type { WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import { type BookProjectManifest, bookProjectManifestSchema } from "./book-manifest";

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

interface Ordered {
  readonly order: number;
}

export function inOrder<T extends Ordered>(entries: readonly T[]): readonly T[] {
  return entries.toSorted((a, b) => a.order - b.order);
}

/** Numbers the entries 1, 2, 3 and so on, as they stand. */
export function numbered<T extends Ordered>(entries: readonly T[]): T[] {
  return entries.map((entry, place) =>
    entry.order === place + 1 ? entry : { ...entry, order: place + 1 },
  );
}

export type MoveDirection = "up" | "down";

/** Swaps an entry with its neighbour; at the end of the list there is none. */
export function moved<T>(
  entries: readonly T[],
  entry: T,
  direction: MoveDirection,
): readonly T[] | undefined {
  const place = entries.indexOf(entry);
  const target = direction === "up" ? place - 1 : place + 1;
  const neighbour = entries[target];
  return neighbour && entries.with(target, entry).with(place, neighbour);
}
