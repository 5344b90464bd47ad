import { emptyAnalysisData } from "@/domain/analysis/defaults";
import { type AnalysisData, analysisDataSchema } from "@/domain/analysis/records";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { sweepTempDirectory } from "@/storage/files/cleanup/workspace-leftovers";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { readValidatedJson } from "@/storage/files/validated-json";

const FOLDER = "extras";
export const ANALYSIS_DATA_PATH = `${FOLDER}/short-book-analysis.json`;

/** Stories, presets and results, in one file. One that can't be read is left where and as it is. */
export class FileAnalysisRepository {
  private readonly queue = new ProjectOperationQueue();

  constructor(
    private readonly files: {
      readonly backend: FileTreeBackend;
      readonly writer: AtomicFileWriter;
    },
  ) {}

  load(): Promise<AnalysisData> {
    const { backend } = this.files;
    return this.queue.enqueue(ANALYSIS_DATA_PATH, async () => {
      const data = (await backend.exists(ANALYSIS_DATA_PATH))
        ? await readValidatedJson(backend, ANALYSIS_DATA_PATH, analysisDataSchema).catch(unreadable)
        : emptyAnalysisData();
      // A kill during a write leaves a copy of all the data, and the start does not look here.
      await sweepTempDirectory(backend, FOLDER).catch(() => {}); // the next load tries again
      return data;
    });
  }

  /** Resolves to the data as stored, with its texts trimmed. */
  async save(data: AnalysisData): Promise<AnalysisData> {
    const stored = parse(analysisDataSchema, data);
    await this.queue.enqueue(ANALYSIS_DATA_PATH, () =>
      this.files.writer.write(ANALYSIS_DATA_PATH, JSON.stringify(stored)),
    );
    return stored;
  }
}

function unreadable(cause: unknown): never {
  const message = "短篇拆书数据无法读取，原文件已保留。";
  throw new QuillmereError("storage", message, { cause });
}
