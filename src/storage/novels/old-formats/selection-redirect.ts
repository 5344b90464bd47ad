import * as v from "valibot";
import {
  type WorkspaceDocumentSelection,
  workspaceFileReferenceSchema,
} from "@/domain/core/workspace-records";
import { longChapterFilePath, longStorageKey } from "@/domain/novels/files/long-layout";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectFilePath } from "@/storage/files/layout/project-paths";
import { readValidatedJson } from "@/storage/files/validated-json";

/** In a novel that had an older format: where each of its files has gone, by the file's old id. */
export const MOVED_FILES = "long/mobile-reference-migration.json";

/** The same selection, unless its document moved when the novel was brought to today's format. */
export async function migrateLongSelection(
  backend: FileTreeBackend,
  selection: WorkspaceDocumentSelection,
): Promise<WorkspaceDocumentSelection> {
  const { workspaceType, projectId, documentId } = selection;
  if (workspaceType !== "long" || isChapterInPlace(selection)) return selection;
  const path = projectFilePath("long", projectId, MOVED_FILES);
  if (!(await backend.exists(path))) return selection;
  const { references } = await readValidatedJson(backend, path, movedFileSchema(documentId));
  const moved = references[documentId];
  return moved ? { ...selection, documentId: moved.id, documentPath: moved.path } : selection;
}

/** The common case, which need not read a list of tens of thousands of files. */
function isChapterInPlace({ documentId, documentPath }: WorkspaceDocumentSelection): boolean {
  const chapterId = /^file_(.+):body$/.exec(documentId)?.[1];
  if (chapterId === undefined) return false;
  return documentPath === longChapterFilePath(longStorageKey(chapterId), "body.md");
}

/** Validates only the entry that is looked up, since the list can be very long. */
function movedFileSchema(documentId: string) {
  return v.strictObject({
    schemaVersion: v.literal(1),
    references: v.object({ [documentId]: v.exactOptional(workspaceFileReferenceSchema) }),
  });
}
