import type { AtomicFileWriter } from "./atomic-file-writer";
import type { FileTreeBackend } from "./backend/file-tree-backend";

/**
 * The text of a document that its work or library lists. A missing file is a lost text: it opens empty, so
 * that the author can write it anew, delete it, or bring it back by a sync.
 */
export async function readListedText(backend: FileTreeBackend, path: string): Promise<string> {
  try {
    return await backend.read(path);
  } catch (failure) {
    if (await backend.exists(path)) throw failure;
    return "";
  }
}

/** Call it before a listed text is written. Sync then sees that it was typed over an emptied one, and asks. */
export async function restoreLostFile(
  { backend, writer }: { readonly backend: FileTreeBackend; readonly writer: AtomicFileWriter },
  path: string,
): Promise<void> {
  if (!(await backend.exists(path))) await writer.write(path, "");
}
