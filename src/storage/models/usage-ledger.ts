import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import {
  type ModelUsageDashboard,
  type ModelUsageRange,
  summarizeModelUsage,
} from "@/domain/models/usage-dashboard";
import {
  addModelUsage,
  emptyModelUsageLedger,
  type ModelUsageLedger,
  modelUsageLedgerSchema,
} from "@/domain/models/usage-ledger";
import {
  type ModelUsageRecord,
  type ModelUsageRecorder,
  modelUsageRecordSchema,
  type ObservedModel,
} from "@/domain/models/usage-records";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { readValidatedJson } from "@/storage/files/validated-json";

export const MODEL_USAGE_FILE_NAME = "model-usage-v1.json";

interface FileModelUsageLedgerOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  now(): string;
}

/** The tokens that model calls used on this device. A file that can't be read is never replaced. */
export class FileModelUsageLedger implements ModelUsageRecorder {
  private readonly queue = new ProjectOperationQueue();
  /** Accepted and not yet written, oldest first. */
  private readonly pending: ModelUsageRecord[] = [];

  constructor(private readonly options: FileModelUsageLedgerOptions) {}

  async record(record: ModelUsageRecord): Promise<void> {
    this.pending.push(parse(modelUsageRecordSchema, record));
    await this.queue.enqueue(MODEL_USAGE_FILE_NAME, () => this.flush());
  }

  /** Includes every record that was accepted before. */
  query(
    range: ModelUsageRange,
    configured: readonly ObservedModel[],
  ): Promise<ModelUsageDashboard> {
    return this.queue.enqueue(MODEL_USAGE_FILE_NAME, async () => {
      await this.flush();
      return summarizeModelUsage(await this.read(), range, configured, this.options.now());
    });
  }

  private async flush(): Promise<void> {
    const records = [...this.pending];
    if (records.length === 0) return;
    await this.write(records.reduce(addModelUsage, await this.read()));
    this.pending.splice(0, records.length);
  }

  private async read(): Promise<ModelUsageLedger> {
    const { backend } = this.options;
    try {
      if (!(await backend.exists(MODEL_USAGE_FILE_NAME))) return emptyModelUsageLedger();
      return await readValidatedJson(backend, MODEL_USAGE_FILE_NAME, modelUsageLedgerSchema);
    } catch (cause) {
      throw new QuillmereError("storage", "模型用量记录无法读取，已停止更新以保护原有数据。", {
        cause,
      });
    }
  }

  private async write(ledger: ModelUsageLedger): Promise<void> {
    try {
      // Not `writeJson`: it would validate years of rows twice more, at every model call of a run.
      await this.options.writer.write(MODEL_USAGE_FILE_NAME, serializeJson(ledger));
    } catch (cause) {
      throw new QuillmereError("storage", "模型用量暂时无法保存，请检查设备存储空间后重试。", {
        cause,
      });
    }
  }
}
