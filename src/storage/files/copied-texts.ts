import type { FileTreeBackend } from "./backend/file-tree-backend";
import { joinWorkspacePath } from "./backend/file-tree-paths";

/** In the folder of a damaged work or library whose texts the author has got a copy of. Sync leaves it out. */
export const TEXTS_COPIED_MARKER = ".quillmere-texts-copied";

/** Whether the author has been told that the work or library in this folder is damaged. */
export function hasCopiedTexts(backend: FileTreeBackend, root: string): Promise<boolean> {
  return backend.exists(joinWorkspacePath(root, TEXTS_COPIED_MARKER)).catch(() => false);
}
