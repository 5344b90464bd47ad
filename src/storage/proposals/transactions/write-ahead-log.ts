import { serializeJson } from "@/domain/core/text/json-text";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { workspaceBaseName } from "@/storage/files/backend/file-tree-paths";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import {
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_APPEND_INTENT_FILE,
} from "@/storage/files/layout/project-paths";
import { jsonIn } from "@/storage/files/validated-json";
import { AgentProposalTransactionBusyError } from "@/storage/proposals/errors";
import type { AgentTransactionLocks } from "./locks";
import { type Work, workFilePath } from "./work-files";

export interface IntentRecovery {
  readonly recovered: boolean;
  readonly locked: boolean;
  readonly warnings: readonly string[];
}

export interface WriteAheadOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
  readonly locks: AgentTransactionLocks;
}

/** What sets one kind of transaction apart from the other. */
export interface IntentKind<Intent> {
  readonly file: string;
  readonly lockedProjects: Set<string>;
  /** Intents that may touch the same files. Beside one of them, this one is not replayed. */
  readonly rivalFiles: readonly string[];
  readonly warnings: {
    readonly unresolvedBackup: string;
    readonly rival: string;
    readonly recovered: string;
    corrupt(backupPath: string): string;
  };
  /** Fails for a stored value that must not be replayed. */
  parse(stored: unknown): Intent;
  /** Must give the same files however often it is interrupted and run again. */
  apply(intent: Intent): Promise<void>;
}

const INTENT_FILES = [
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
  PROJECT_APPEND_INTENT_FILE,
];

const DAMAGED_INTENT =
  "一部作品上次的智能体修改没有全部写完，修改记录已损坏并换名保留；作品可以继续编辑，请核对最近批准的修改。";

/**
 * Makes a change of several files atomic: the whole change is stored as an intent, then applied, and
 * the work stays locked for as long as the intent may be on disk. Callers hold the work's queue.
 */
export class WriteAheadLog<Intent extends Work> {
  constructor(
    private readonly options: WriteAheadOptions,
    private readonly kind: IntentKind<Intent>,
  ) {}

  async assertNoPendingIntent(work: Work): Promise<void> {
    const pending = await this.pendingNames(work);
    if (INTENT_FILES.some((file) => pending.includes(workspaceBaseName(file)))) {
      throw new AgentProposalTransactionBusyError();
    }
  }

  /** After a failure, either nothing has changed or the work is locked until `recover`. */
  async commit(intent: Intent): Promise<void> {
    const { committing } = this.options.locks;
    committing.add(intent.projectId);
    try {
      await this.store(intent);
      await this.finish(intent);
    } finally {
      committing.delete(intent.projectId);
    }
  }

  /**
   * Replays an intent that was left behind. One that doesn't fit is backed up, and keeps the work
   * locked; one that is no JSON can't be replayed by anybody, so it only is backed up.
   */
  async recover(work: Work): Promise<IntentRecovery> {
    const { locks, corruptBackup } = this.options;
    const { file, lockedProjects, rivalFiles, warnings } = this.kind;
    const name = workspaceBaseName(file);
    const pending = await this.pendingNames(work);
    const hasIntent = pending.includes(name);
    const hasBackup = pending.some((other) => other.startsWith(`${name}.corrupt-`));
    if (!hasIntent && !(hasBackup && (await corruptBackup.hasJson(this.intentPath(work))))) {
      lockedProjects.delete(work.projectId);
      return { recovered: false, locked: false, warnings: [] };
    }

    lockedProjects.add(work.projectId);
    if (!hasIntent) return lockedWith(warnings.unresolvedBackup);
    const hasRival = rivalFiles.some((rival) => pending.includes(workspaceBaseName(rival)));
    if (hasRival || locks.appends.isLocked(work.projectId)) return lockedWith(warnings.rival);
    if (await corruptBackup.moveUnlessJson(this.intentPath(work))) {
      const { locked } = await this.recover(work); // an earlier backup may lock the work
      return { recovered: false, locked, warnings: [DAMAGED_INTENT] };
    }
    const intent = await this.readIntent(work);
    if (intent === null) {
      return lockedWith(warnings.corrupt(await corruptBackup.move(this.intentPath(work))));
    }
    await this.finish(intent);
    return { recovered: true, locked: false, warnings: [warnings.recovered] };
  }

  private async store(intent: Intent): Promise<void> {
    const { backend, writer } = this.options;
    const { lockedProjects } = this.kind;
    const path = this.intentPath(intent);
    lockedProjects.add(intent.projectId);
    try {
      await writer.write(path, serializeJson(intent)); // from here on the change holds
    } catch (failure) {
      // The file may have landed all the same, and a later start would replay it over newer text.
      await backend.delete(path);
      lockedProjects.delete(intent.projectId);
      throw failure;
    }
  }

  private async finish(intent: Intent): Promise<void> {
    await this.kind.apply(intent);
    await this.options.backend.delete(this.intentPath(intent));
    this.kind.lockedProjects.delete(intent.projectId);
  }

  /** Null for an intent that is corrupt or belongs to another work. A failed read is thrown. */
  private async readIntent(work: Work): Promise<Intent | null> {
    const stored = jsonIn(await this.options.backend.read(this.intentPath(work)));
    try {
      const intent = this.kind.parse(stored);
      return this.intentPath(intent) === this.intentPath(work) ? intent : null;
    } catch {
      return null;
    }
  }

  private async pendingNames(work: Work): Promise<readonly string[]> {
    const entries = await this.options.backend.listStrict(workFilePath(work, "transactions"));
    return entries.map(({ name }) => name);
  }

  private intentPath(work: Work): string {
    return workFilePath(work, this.kind.file);
  }
}

function lockedWith(warning: string): IntentRecovery {
  return { recovered: false, locked: true, warnings: [warning] };
}
