import type { Clock } from "@/platform/platform";
import type { FileTreeBackend } from "./backend/file-tree-backend";
import { safeSuffix } from "./operation-ids";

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
    this.count += 1;
    const time = safeSuffix(new Date(this.clock.now()).toISOString());
    const backup = `${path}.corrupt-${time}-${this.count}`;
    await this.backend.move(path, backup);
    return backup;
  }
}
