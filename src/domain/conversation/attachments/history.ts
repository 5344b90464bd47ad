// How the attachments of earlier messages fit into a run. They share their limits with those of the
// new prompt, which come first.
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { ESTIMATED_IMAGE_TOKENS, type SentMessage } from "@/domain/conversation/token-estimate";
import { QuillmereError } from "@/domain/core/app-error";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  ATTACHMENT_IMAGE_BUDGET,
  ATTACHMENT_MAX_ITEMS,
  ATTACHMENT_TEXT_BUDGET,
  attachmentImageBytes,
  attachmentTextLength,
  type PromptAttachment,
} from "./attachments";

const IMAGE_REMOVED_NOTE = "\n\n[原消息包含图片，未进入本轮上下文；需要时请重新添加。]";
const MAX_OUTPUT_RESERVE = 8192;
const SAFETY_RESERVE = 4000;

/** An image of the history counts too: every request sends it again. */
export function assertAttachmentModel(
  model: CustomModelConfig,
  attachments: readonly PromptAttachment[],
  history: readonly ChatMessage[],
): void {
  const sendsImage = [...attachments, ...attachmentsOf(history)].some(isImage);
  if (!sendsImage || takesImages(model)) return;
  throw new QuillmereError(
    "configuration",
    "当前模型不支持图片输入，请切换支持多模态的模型；附件已保留。",
  );
}

/** Keeps the newest images that fit, if the model sees any. A message that loses one says so. */
export function fitHistoryImages(
  history: readonly ChatMessage[],
  attachments: readonly PromptAttachment[],
  model: CustomModelConfig,
): ChatMessage[] {
  const seesImages = takesImages(model);
  const images = attachments.filter(isImage);
  const fitted: ChatMessage[] = [];
  for (const message of history.toReversed()) {
    const { attachments: own = [] } = message;
    const kept: PromptAttachment[] = [];
    for (const attachment of own) {
      if (isImage(attachment)) {
        if (!seesImages || !imagesFit([...images, attachment])) continue;
        images.push(attachment);
      }
      kept.push(attachment);
    }
    fitted.push(withImagesLeftOut(message, kept));
  }
  return fitted.reverse();
}

/** The message with these of its attachments. When some are missing, it says so. */
export function withImagesLeftOut(
  message: ChatMessage,
  kept: readonly PromptAttachment[],
): ChatMessage {
  if (kept.length === (message.attachments?.length ?? 0)) return message;
  const content = `${message.content}${IMAGE_REMOVED_NOTE}`;
  return { ...message, content, attachments: [...kept] };
}

/** Whether the text attachments stay within their limit. */
export function historyAttachmentsFit(
  history: readonly ChatMessage[],
  attachments: readonly PromptAttachment[],
): boolean {
  const all = [...attachments, ...attachmentsOf(history)];
  return attachmentTextLength(all) <= ATTACHMENT_TEXT_BUDGET;
}

/** Without the oldest turns, of two messages each, whose text attachments are too much. */
export function fitHistoryAttachments(
  history: readonly ChatMessage[],
  attachments: readonly PromptAttachment[],
): readonly ChatMessage[] {
  let kept = history;
  while (kept.length > 0 && !historyAttachmentsFit(kept, attachments)) kept = kept.slice(2);
  return kept;
}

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

export function imagesFit(attachments: readonly PromptAttachment[]): boolean {
  return (
    attachments.filter(isImage).length <= ATTACHMENT_MAX_ITEMS &&
    attachmentImageBytes(attachments) <= ATTACHMENT_IMAGE_BUDGET
  );
}

export function attachmentsOf(messages: readonly ChatMessage[]): PromptAttachment[] {
  return messages.flatMap(({ attachments = [] }) => attachments);
}

/**
 * Whether a message in the history has lost an attachment, or one outside it had any that is not sent.
 * What was attached a second time is there, though its first message has gone.
 */
export function losesAttachments(
  messages: readonly ChatMessage[],
  history: readonly ChatMessage[],
  attachments: readonly PromptAttachment[],
): boolean {
  const contents = new Set([...attachments, ...attachmentsOf(history)].map(contentOf));
  const sent = new Map(history.map((message) => [message.id, attachmentsOf([message]).length]));
  return messages.some(({ id, attachments: own = [] }) => {
    const kept = sent.get(id);
    return kept === undefined
      ? own.some((attachment) => !contents.has(contentOf(attachment)))
      : own.length > kept;
  });
}

function contentOf(attachment: PromptAttachment): string {
  return attachment.kind === "text" ? attachment.content : attachment.digest;
}

export function isImage({ kind }: PromptAttachment): boolean {
  return kind === "image";
}

function takesImages(model: CustomModelConfig): boolean {
  return resolveModelCapabilities(model).input.includes("image");
}

function sizeOf({ content, attachments = [] }: SentMessage): number {
  const images = attachments.filter(isImage).length;
  return content.length + attachmentTextLength(attachments) + images * ESTIMATED_IMAGE_TOKENS;
}
