import { codePointCount } from "@/domain/core/text/code-points";
import type { PromptAttachment } from "./attachments/attachments";

/** What one character costs. The phone runs no tokenizer: an estimate has to do. */
export interface TextTokenWeights {
  readonly ascii: number;
  readonly nonAscii: number;
}

const DEFAULT_TEXT_TOKEN_WEIGHTS: TextTokenWeights = { ascii: 0.25, nonAscii: 1 };

/** For checks that must not overflow a model's context. */
export const CONSERVATIVE_TEXT_TOKEN_WEIGHTS: TextTokenWeights = { ascii: 0.25, nonAscii: 1.5 };

export const ESTIMATED_IMAGE_TOKENS = 4096;
const ASCII = /[^\u0080-\uFFFF]+/g;
const ATTACHMENT_OVERHEAD = 32;
const MESSAGE_OVERHEAD = 4;

/** Every text is rounded up on its own, so that sums taken at different times agree. */
export function estimateTextTokens(text: string, weights = DEFAULT_TEXT_TOKEN_WEIGHTS): number {
  const ascii = text.length - text.replace(ASCII, "").length;
  return Math.ceil(ascii * weights.ascii + (codePointCount(text) - ascii) * weights.nonAscii);
}

export function estimateAttachmentTokens(attachment: PromptAttachment): number {
  return (
    ATTACHMENT_OVERHEAD +
    estimateTextTokens(attachment.name + attachment.mediaType) +
    (attachment.kind === "text" ? estimateTextTokens(attachment.content) : ESTIMATED_IMAGE_TOKENS)
  );
}

/** What a model reads of a chat message. */
export interface SentMessage {
  readonly content: string;
  readonly attachments?: readonly PromptAttachment[];
}

export function estimateChatMessageTokens({ content, attachments = [] }: SentMessage): number {
  return attachments.reduce(
    (sum, attachment) => sum + estimateAttachmentTokens(attachment),
    MESSAGE_OVERHEAD + estimateTextTokens(content),
  );
}

export function estimateChatMessagesTokens(messages: readonly SentMessage[]): number {
  return messages.reduce((sum, message) => sum + estimateChatMessageTokens(message), 0);
}
