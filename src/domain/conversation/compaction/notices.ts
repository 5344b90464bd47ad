import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { ChatContextCompaction } from "./context-compaction";

/** What the author is told of a compaction; null for one that changed nothing worth telling. */
export function contextCompactionNotice(compaction: ChatContextCompaction): string | null {
  const { status, omittedTurns, errorMessage = "原上下文已保留。", checkpoint } = compaction;
  if (status === "completed" && omittedTurns) {
    return `较早的 ${omittedTurns} 轮对话未进入本轮上下文`;
  }
  if (status === "running") return "上下文自动压缩中";
  if (status === "failed") return `上下文压缩失败：${errorMessage}`;
  return checkpoint ? "上下文已自动压缩完成并形成相关摘要" : null;
}

export function visibleContextCompaction(compaction: ChatContextCompaction): boolean {
  return contextCompactionNotice(compaction) !== null;
}

/** The notice of the turns that were left out for this device's newest reply. */
export function latestHistoryOmission(messages: readonly ChatMessage[]): string | null {
  const reply = messages.findLast(({ role, remote }) => role === "assistant" && !remote);
  const omission = reply?.contextCompactions?.findLast(({ omittedTurns }) => omittedTurns);
  return omission ? contextCompactionNotice(omission) : null;
}
