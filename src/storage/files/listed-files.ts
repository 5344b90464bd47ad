import type { FileTreeBackend } from "./backend/file-tree-backend";
import { WORKSPACE_ROOT, workspaceParentPath } from "./backend/file-tree-paths";

/**
 * Checks the existence of thousands of files with one listing for each folder. The listings are
 * cached and never invalidated, so use an instance for one search only.
 */
export class ListedFiles {
  private readonly backend: FileTreeBackend;
  private readonly pathsIn = new Map<string, ReadonlySet<string>>();

  constructor(backend: FileTreeBackend) {
    this.backend = backend;
  }

  async has(path: string): Promise<boolean> {
    if (path === WORKSPACE_ROOT) return true;
    const folder = workspaceParentPath(path);
    const paths = this.pathsIn.get(folder) ?? (await this.list(folder));
    return paths.has(path);
  }

  private async list(folder: string): Promise<ReadonlySet<string>> {
    const entries = (await this.has(folder)) ? await this.backend.list(folder) : [];
    const paths = new Set(entries.map(({ path }) => path));
    this.pathsIn.set(folder, paths);
    return paths;
  }
}
