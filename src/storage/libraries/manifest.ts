/*
 * Describes the manifests of material and skill libraries as one type and derives new ones from
 * them. Changes are partial objects that `nextManifest` merges, numbers and validates; nothing
 * here writes to storage or alters the manifest passed in.
 */
import * as v from "valibot";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import {
  LIBRARY_MAX_ENTRIES,
  materialLibraryManifestSchema,
  skillLibraryManifestSchema,
} from "@/domain/catalog/manifests";
import { QuillmereError } from "@/domain/core/app-error";
import { parse, type RecordOf } from "@/domain/core/schema";

/**
 * `kind` selects which of the two schemas a manifest is checked against.
 */
const libraryManifestSchema = v.variant("kind", [
  materialLibraryManifestSchema,
  skillLibraryManifestSchema,
]);
export type LibraryManifest = RecordOf<typeof libraryManifestSchema>;
export type LibraryEntry = LibraryManifest["entries"][number];

/** A new entry, whose stage is checked against its library's domain with the whole manifest. */
export type NewLibraryEntry = Omit<LibraryEntry, "stageId"> & { readonly stageId: string };

/**
 * A field left out keeps its stored value. `entries` replaces the whole list, so passing one entry
 * to a library of three leaves one.
 */
export interface LibraryManifestChange {
  readonly title?: string;
  readonly overview?: string;
  readonly entries?: readonly NewLibraryEntry[];
}

/** Checked before anything is written: a full library refuses an entry and stays as it is. */
export function nextManifest(
  library: LibraryManifest,
  now: string,
  change: LibraryManifestChange,
): LibraryManifest {
  // Exactly the maximum is still allowed; one more is refused.
  if (change.entries && change.entries.length > LIBRARY_MAX_ENTRIES) {
    const message = `每个资料库最多 ${LIBRARY_MAX_ENTRIES} 个条目，请先删除不再需要的条目。`;
    throw new QuillmereError("configuration", message);
  }
  // Revision 7 becomes 8. Both stamps are spread last, so they win over the stored values.
  const revision = library.revision + 1;
  return parse(libraryManifestSchema, { ...library, ...change, revision, updatedAt: now });
}

export function entriesOf(library: LibraryManifest): readonly LibraryEntry[] {
  return library.entries;
}

/**
 * An unknown id leaves the entries as they were, and the order is kept.
 */
export function withEntryChanged(
  library: LibraryManifest,
  entryId: string,
  change: { readonly title?: string; readonly updatedAt: string },
): LibraryManifestChange {
  const entries = entriesOf(library).map((entry) =>
    entry.id === entryId ? { ...entry, ...change } : entry,
  );
  return { entries };
}

export function libraryDomain({ kind }: LibraryManifest): CatalogDomain {
  return kind === "quillmere.skill-library" ? "skill" : "material";
}

export function libraryKind(library: LibraryManifest): string {
  return library.kind === "quillmere.skill-library" ? library.skillKind : library.materialKind;
}

/**
 * A material library is never built in.
 */
export function isBuiltinLibrary(library: LibraryManifest): boolean {
  return library.kind === "quillmere.skill-library" && library.isBuiltin;
}
