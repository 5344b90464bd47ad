/*
 * Builds the storage errors for conversation records that are damaged or cannot be read, keeping
 * the underlying failure as `cause`.
 */
import { QuillmereError } from "@/domain/core/app-error";

export function unreadableConversation(cause?: unknown): QuillmereError {
  return new QuillmereError(
    "storage",
    "会话数据不完整或已损坏，原始记录已保留；可在对话页保留原记录并开始新对话。",
    { cause },
  );
}

export function unreadableSession(cause: unknown): QuillmereError {
  return new QuillmereError(
    "storage",
    "这个对话的记录已损坏或暂时无法读取，原始记录已保留，其他对话不受影响。",
    { cause },
  );
}
