import { QuillmereError } from "@/domain/core/app-error";

export function unreadableConversation(cause?: unknown): QuillmereError {
  return new QuillmereError(
    "storage",
    "会话数据不完整或已损坏，原始记录已保留；请恢复备份后重试。",
    { cause },
  );
}
