import { TEXT_ATTACHMENT_MAX_BYTES } from "@/domain/conversation/attachments/attachments";
import { QuillmereError } from "@/domain/core/app-error";

export interface DocumentFile {
  /** In bytes, as the device reports it; null where it reports none. */
  readonly size: number | null;
  bytes(): Promise<Uint8Array>;
}

/** Refuses a file that is too large before any of it is in memory. */
export async function readDocumentBytes(
  file: DocumentFile,
  maxBytes = TEXT_ATTACHMENT_MAX_BYTES,
): Promise<Uint8Array> {
  if ((file.size ?? 0) <= maxBytes) return file.bytes();
  const megabytes = Math.floor(maxBytes / 2 ** 20);
  throw new QuillmereError("configuration", `文件超过 ${megabytes} MB，请选择更小的文件。`);
}
