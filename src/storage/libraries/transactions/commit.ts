import { QuillmereError } from "@/domain/core/app-error";
import { parse, safeParse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { CATALOG_MANIFEST_FILE, catalogManifestPath } from "@/storage/files/layout/catalog-paths";
import { jsonIn } from "@/storage/files/validated-json";
import { WriteVerificationError } from "@/storage/files/write-verification";
import {
  type CatalogLibraryIntent,
  catalogLibraryIntentSchema,
  type LibraryFileWrite,
  validatePlan,
} from "./intent";

export const CATALOG_LIBRARY_INTENT_PATH = "transactions/catalog-library-intent.json";

export interface LibraryFiles {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
}

/**
 * Changes several files of a library as one. The caller holds the catalog's and the library's lock.
 * After a failure the change may still be completed by the next recovery.
 */
export async function commitCatalogLibraryTransaction(
  files: LibraryFiles,
  root: string,
  libraryId: string,
  writes: readonly LibraryFileWrite[],
  removals?: readonly string[],
): Promise<void> {
  await recoverCatalogLibraryTransaction(files, root);
  const intent = parse(catalogLibraryIntentSchema, {
    schemaVersion: 1,
    libraryId,
    writes,
    ...(removals && { removals }),
  });
  validatePlan(intent, await plannedManifestText(files, root, intent));
  // The intent could hold half a character but the file never, so every replay would fail.
  const unstorable = writes.find(({ content }) => !content.isWellFormed());
  if (unstorable) throw new WriteVerificationError(unstorable.path, "temporary", "lone-surrogate");
  await files.writer.write(intentPath(root), serializeJson(intent)); // commit point
  await applyIntent(files, root, intent);
}

/**
 * Completes an interrupted change. Whoever writes into a library calls it first: a later replay
 * would put the older manifest and text back. False for a change that nobody can complete, since its
 * intent is damaged: that is set aside.
 */
export async function recoverCatalogLibraryTransaction(
  files: LibraryFiles,
  root: string,
): Promise<boolean> {
  const path = intentPath(root);
  if (!(await files.backend.exists(path))) return true;
  const stored = safeParse(catalogLibraryIntentSchema, jsonIn(await files.backend.read(path)));
  if (!stored.success || !(await fitsLibrary(files, root, stored.output))) {
    await files.corruptBackup.move(path);
    return false;
  }
  await applyIntent(files, root, stored.output);
  return true;
}

async function fitsLibrary(
  files: LibraryFiles,
  root: string,
  intent: CatalogLibraryIntent,
): Promise<boolean> {
  const manifestText = await plannedManifestText(files, root, intent);
  try {
    validatePlan(intent, manifestText);
    return true;
  } catch {
    return false;
  }
}

async function plannedManifestText(
  { backend }: LibraryFiles,
  root: string,
  { writes }: CatalogLibraryIntent,
): Promise<string> {
  const written = writes.find(({ path }) => path === CATALOG_MANIFEST_FILE);
  return written?.content ?? backend.read(catalogManifestPath(root));
}

/** Every step may be repeated, so a replay ends as an undisturbed run would. */
async function applyIntent(
  { backend, writer }: LibraryFiles,
  root: string,
  { writes, removals = [] }: CatalogLibraryIntent,
): Promise<void> {
  for (const { path, content } of writes) {
    await writer.write(joinWorkspacePath(root, path), content);
  }
  for (const { path, content } of writes) {
    if ((await backend.read(joinWorkspacePath(root, path))) !== content) {
      throw new QuillmereError("storage", "资料库事务校验失败，请重新打开恢复。");
    }
  }
  for (const path of removals) {
    const file = joinWorkspacePath(root, path);
    await backend.delete(file);
    if (await backend.exists(file)) {
      throw new QuillmereError("storage", "条目删除尚未完成，请重新打开恢复。");
    }
  }
  await backend.delete(intentPath(root));
}

function intentPath(root: string): string {
  return joinWorkspacePath(root, CATALOG_LIBRARY_INTENT_PATH);
}
