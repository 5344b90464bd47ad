import type { ChatMessage } from "@/domain/conversation/chat-message";
import { ESTIMATED_IMAGE_TOKENS, type SentMessage } from "@/domain/conversation/token-estimate";
import { QuillmereError } from "@/domain/core/app-error";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import type { CustomModelConfig } from "@/domain/models/settings";
import { attachmentTextLength, type PromptAttachment } from "./attachments";

const MAX_OUTPUT_RESERVE = 8192;
const SAFETY_RESERVE = 4000;

/**
 * Drops the oldest turns until the history fits into the model's window beside the new prompt and
 * `reserve`. A character counts as a token. Without any attachment nothing is dropped.
 */
export function fitAttachmentHistory(
  model: CustomModelConfig,
  prompt: string,
  attachments: readonly PromptAttachment[],
  history: readonly ChatMessage[],
  reserve = 0,
): readonly ChatMessage[] {
  const hasAttachments = history.some((message) => message.attachments?.length);
  if (attachments.length === 0 && !hasAttachments) return history;
  const { contextWindow, maxTokens } = resolveModelCapabilities(model);
  const budget = contextWindow - Math.min(maxTokens, MAX_OUTPUT_RESERVE) - SAFETY_RESERVE - reserve;
  const ownSize = sizeOf({ content: prompt, attachments });
  if (ownSize > budget) {
    throw new QuillmereError(
      "configuration",
      "附件与当前正文超过所选模型的上下文预算，请减少附件、拆分文本或切换更大上下文的模型。",
    );
  }
  let size = history.reduce((sum, message) => sum + sizeOf(message), ownSize);
  for (const [at, message] of history.entries()) {
    const beginsTurn = at === 0 || message.runId !== history[at - 1]?.runId;
    if (beginsTurn && size <= budget) return history.slice(at);
    size -= sizeOf(message);
  }
  return [];
}

function sizeOf({ content, attachments = [] }: SentMessage): number {
  const images = attachments.filter(({ kind }) => kind === "image").length;
  return content.length + attachmentTextLength(attachments) + images * ESTIMATED_IMAGE_TOKENS;
}
