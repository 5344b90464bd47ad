import { DONE, failed, type Outcome } from "@/application/outcome";
import type { QuillmereService } from "@/application/service";
import { toAppError } from "@/domain/core/app-error";
import type { ReplaceableRecord } from "@/domain/workspace/replaceable-records";

/** For a screen whose record fails to load. They touch no work, so they pass no gate. */
export interface RecordActions {
  /** Never rejects. */
  isRecordUnreadable(record: ReplaceableRecord): Promise<boolean>;
  /** Keeps the record's file under another name; the screen then loads an empty one. */
  setRecordAside(record: ReplaceableRecord): Promise<Outcome>;
}

export function createRecordActions({ records }: Pick<QuillmereService, "records">): RecordActions {
  return {
    isRecordUnreadable: (record) => records.isUnreadable(record).catch(() => false),
    setRecordAside: (record) =>
      records.setAside(record).then(
        () => DONE,
        (failure) => failed(toAppError(failure)),
      ),
  };
}
