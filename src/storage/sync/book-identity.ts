import * as v from "valibot";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { parse, type RecordOf } from "@/domain/core/schema";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { type PortableBook, portableBookSchema } from "@/domain/sync/portable-book";

/** Beside the manifest of a book that other devices know. */
export const SYNC_BOOK_IDENTITY = ".quillmere-project-sync-identity.json";
/** The book as it was last received; older versions kept it alone. */
export const DESKTOP_BOOK_MANIFEST = ".quillmere-project-desktop-manifest.json";

/** Maps a book's local ids to its portable ones, so that they are stable across syncs. */
export const syncBookIdentitySchema = v.strictObject({
  schemaVersion: v.literal(1),
  projectId: v.string(),
  portableId: v.string(),
  toPortable: v.record(v.string(), v.string()),
  /** The book as last synced, including fields that this device doesn't use. */
  source: portableBookSchema,
});
export type SyncBookIdentity = RecordOf<typeof syncBookIdentitySchema>;

/** The local id of a remote object; it is the same each time. */
export function mobileId(kind: string, portableId: string): string {
  const digest = sha256Hex(utf8Encode(`${kind}\0${portableId}`));
  return `${kind}_import_${digest.slice(0, 24)}`;
}

/** For a book that was received before identities were kept: it then has the ids given at first. */
export function bookIdentityFromLegacy(
  manifest: Pick<BookProjectManifest, "id">,
  source: PortableBook,
): SyncBookIdentity {
  const { documents, plotStages, characterStructure, draft } = source;
  const toPortable = new Map<string, string>();
  const note = (kind: string, items: readonly { readonly id: string }[]) => {
    for (const { id } of items) toPortable.set(mobileId(kind, id), id);
  };
  note("doc", documents);
  note(
    "doc",
    draft.sections.flatMap(({ body, characterState }) => [body, characterState]),
  );
  note("stage", plotStages);
  note("section", draft.sections);
  if (characterStructure.format === "list") note("character", characterStructure.items);
  return bookIdentity(manifest.id, toPortable, source);
}

/** For a book whose identity can't be read. One that was made here keeps the ids it has. */
export function newBookIdentity(projectId: string, portable: unknown): SyncBookIdentity {
  const source = parse(portableBookSchema, portable);
  if (source.id !== projectId) return bookIdentityFromLegacy({ id: projectId }, source);
  const { characterStructure: characters, plotStages, draft } = source;
  const named = [
    ...plotStages,
    ...draft.sections,
    ...(characters.format === "list" ? characters.items : []),
  ];
  return bookIdentity(projectId, new Map(named.map(({ id }) => [id, id])), source);
}

export function bookIdentity(
  projectId: string,
  toPortable: ReadonlyMap<string, string>,
  source: PortableBook,
): SyncBookIdentity {
  return {
    schemaVersion: 1,
    projectId,
    portableId: source.id,
    toPortable: Object.fromEntries(toPortable),
    source,
  };
}
