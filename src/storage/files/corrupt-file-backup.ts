import type { Clock } from "@/platform/platform";
import type { FileTreeBackend } from "./backend/file-tree-backend";
import { workspaceBaseName, workspaceParentPath } from "./backend/file-tree-paths";
import { safeSuffix } from "./operation-ids";
import { jsonIn } from "./validated-json";

/** In the names of files that are known to be no JSON, so that no start reads them again. */
const NO_JSON_MARK = "no-json-";

/** Moves files that cannot be read out of the way. They are never deleted: an author may need them. */
export class CorruptFileBackup {
  private readonly backend: FileTreeBackend;
  private readonly clock: Clock;
  private count = 0;

  constructor(options: { backend: FileTreeBackend; clock: Clock }) {
    this.backend = options.backend;
    this.clock = options.clock;
  }

  /** Gives the path at which the file is now. */
  async move(path: string): Promise<string> {
    const backup = await this.newName(path);
    await this.backend.move(path, backup);
    return backup;
  }

  /** For a file that must be replaced in one step, since a crash may not find it missing. */
  async copy(path: string): Promise<void> {
    await this.backend.write(await this.newName(path), await this.backend.read(path));
  }

  /**
   * Moves a file aside that is no JSON: an empty, cut or zeroed one can never be read again. False
   * for any other, which another version of the app may understand.
   */
  async moveUnlessJson(path: string): Promise<boolean> {
    if (jsonIn(await this.backend.read(path)) !== undefined) return false;
    await this.backend.move(path, await this.newName(path, NO_JSON_MARK));
    return true;
  }

  /** Whether a file was moved aside that is JSON. */
  async hasJson(path: string): Promise<boolean> {
    const prefix = `${workspaceBaseName(path)}.corrupt-`;
    for (const other of await this.backend.listStrict(workspaceParentPath(path))) {
      if (!other.name.startsWith(prefix) || other.name.includes(NO_JSON_MARK)) continue;
      if (jsonIn(await this.backend.read(other.path)) !== undefined) return true;
    }
    return false;
  }

  /** An earlier start may have given the same name, where the clock stands still or was set back. */
  private async newName(path: string, mark = ""): Promise<string> {
    const time = safeSuffix(new Date(this.clock.now()).toISOString());
    let name: string;
    do {
      this.count += 1;
      name = `${path}.corrupt-${mark}${time}-${this.count}`;
    } while (await this.backend.exists(name));
    return name;
  }
}
