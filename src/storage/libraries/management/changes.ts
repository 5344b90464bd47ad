// The changes that saves, proposals and the author's commands have in common.
import { createCatalogStableId } from "@/domain/catalog/ids";
import { libraryAllowedStageIds } from "@/domain/catalog/library/stages";
import { QuillmereError } from "@/domain/core/app-error";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { CATALOG_ENTRIES_DIRECTORY } from "@/storage/files/layout/catalog-paths";
import {
  entriesOf,
  type LibraryEntry,
  libraryDomain,
  libraryKind,
  nextManifest,
  withEntryChanged,
} from "@/storage/libraries/manifest";
import type { LibraryChange, LibraryFileAccess, OpenLibrary } from "./file-access";

export interface EntryDraft {
  readonly title: string;
  readonly stageId: string;
  readonly text: string;
}

/** Replaces the text of an entry, and its title if one is given; without an entry, the overview. */
export function planTextChange(
  { manifest }: OpenLibrary,
  entry: LibraryEntry | null,
  { text, title }: { readonly text: string; readonly title?: string },
  now: string,
): LibraryChange {
  if (entry === null) return { manifest: nextManifest(manifest, now, { overview: text }) };
  const change = { title: title ?? entry.title, updatedAt: now };
  return {
    manifest: nextManifest(manifest, now, withEntryChanged(manifest, entry.id, change)),
    entryFile: { path: entry.path, content: text },
  };
}

export async function planNewEntry(
  { options }: LibraryFileAccess,
  { manifest, root }: OpenLibrary,
  { title, stageId, text }: EntryDraft,
  now: string,
): Promise<LibraryChange & { readonly entryId: string }> {
  const id = createCatalogStableId("entry", options.createId());
  const path = joinWorkspacePath(CATALOG_ENTRIES_DIRECTORY, `${id}.md`);
  if (await options.backend.exists(joinWorkspacePath(root, path))) {
    throw new QuillmereError("storage", "新条目身份已存在，请重试。");
  }
  const entry = { id, title, path, stageId, createdAt: now, updatedAt: now };
  return {
    entryId: id,
    manifest: nextManifest(manifest, now, { entries: [...manifest.entries, entry] }),
    entryFile: { path, content: text },
  };
}

export function assertStageAllowed({ manifest }: OpenLibrary, stageId: string): void {
  const allowed = libraryAllowedStageIds(libraryDomain(manifest), libraryKind(manifest));
  if (!allowed.some((id) => id === stageId)) {
    throw new QuillmereError("storage", "当前资料库不允许创建此栏目的条目。");
  }
}

/** Whether another entry of the stage has a title with the same key. */
export function isTitleTaken(
  { manifest }: OpenLibrary,
  wanted: { readonly id?: string; readonly stageId: string; readonly title: string },
  keyOf: (title: string) => string,
): boolean {
  const key = keyOf(wanted.title);
  return entriesOf(manifest).some(
    ({ id, stageId, title }) =>
      id !== wanted.id && stageId === wanted.stageId && keyOf(title) === key,
  );
}
