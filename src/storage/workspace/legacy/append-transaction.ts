import { type AppendIntent, migrateStoredAppendIntent } from "@/domain/conversation/append-intent";
import { QuillmereError } from "@/domain/core/app-error";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { replayAppend } from "@/storage/workspace/appends/replay";

export interface AppendTransactionOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
  readonly documentFileName: string;
  readonly conversationFileName: string;
  readonly intentFileName: string;
}

/** Replays an append to the root document that a crash interrupted in an earlier version. */
export class AppendTransactionCoordinator {
  private readonly options: AppendTransactionOptions;
  private recoveryRequired = false;

  constructor(options: AppendTransactionOptions) {
    this.options = options;
  }

  assertMutable(): void {
    if (this.recoveryRequired) {
      throw new QuillmereError("storage", "旧版正文事务尚未恢复，请重新加载本地工作区。");
    }
  }

  markRecovered(): void {
    this.recoveryRequired = false;
  }

  async recover(warnings: string[]): Promise<void> {
    const { backend, corruptBackup, intentFileName } = this.options;
    if (!(await backend.exists(intentFileName))) return;
    this.recoveryRequired = true;
    const intent = intentIn(await backend.read(intentFileName));
    if (intent === null) {
      await corruptBackup.move(intentFileName);
      warnings.push("追加事务文件已损坏，已备份；正文未自动变更。");
      return;
    }
    await this.apply(intent);
    warnings.push("已恢复上次未完成的正文追加。");
  }

  async apply({ document, conversation }: AppendIntent): Promise<void> {
    const { writer, documentFileName, conversationFileName, intentFileName } = this.options;
    await replayAppend(this.options, {
      intentPath: intentFileName,
      conversationPath: conversationFileName,
      conversation,
      writeDocument: () => writer.write(documentFileName, document),
    });
  }
}

function intentIn(text: string): AppendIntent | null {
  try {
    return migrateStoredAppendIntent(JSON.parse(text));
  } catch {
    return null; // not JSON, or of no known version
  }
}
