import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import { losesAttachments } from "@/domain/conversation/attachments/history";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { messagesFrom } from "@/domain/conversation/compaction/checkpoints";
import type { ContextCompactionEvent } from "@/domain/conversation/compaction/records";
import type { RunState } from "./state";

interface SentContext {
  readonly history: readonly ChatMessage[];
  readonly attachments?: readonly PromptAttachment[] | undefined;
}

export const ATTACHMENTS_LEFT_OUT = "部分历史附件未进入本轮上下文，需要时请重新添加。";

/** A run that shortens its history at its start may leave out attachments with it. */
export function noticeOfCompaction(
  { phase, checkpoint, omittedTurns = 0 }: ContextCompactionEvent,
  { history, attachments = [] }: SentContext,
): Partial<RunState> {
  if (phase !== "completed") return {};
  const kept = checkpoint ? messagesFrom(checkpoint, history) : history.slice(2 * omittedTurns);
  const isLeftOut = losesAttachments(history, kept ?? [], attachments);
  return isLeftOut ? { attachmentContextNotice: ATTACHMENTS_LEFT_OUT } : {};
}
