// The attachments of earlier messages share their limits with the new prompt's, which come first.

import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  ATTACHMENT_IMAGE_BUDGET,
  ATTACHMENT_MAX_ITEMS,
  ATTACHMENT_TEXT_BUDGET,
  attachmentImageBytes,
  attachmentTextLength,
  type PromptAttachment,
} from "./attachments";

const IMAGE_REMOVED_NOTE = "\n\n[原消息包含图片，未进入本轮上下文；需要时请重新添加。]";

/** Keeps the newest images that fit. A message that loses one says so. */
export function fitHistoryImages(
  history: readonly ChatMessage[],
  attachments: readonly PromptAttachment[],
): ChatMessage[] {
  const images = attachments.filter(isImage);
  const fitted: ChatMessage[] = [];
  for (const message of history.toReversed()) {
    const { content, attachments: own = [] } = message;
    const kept: PromptAttachment[] = [];
    for (const attachment of own) {
      if (isImage(attachment)) {
        if (!imagesFit([...images, attachment])) continue;
        images.push(attachment);
      }
      kept.push(attachment);
    }
    fitted.push(
      kept.length === own.length
        ? message
        : { ...message, content: `${content}${IMAGE_REMOVED_NOTE}`, attachments: kept },
    );
  }
  return fitted.reverse();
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

export function imagesFit(attachments: readonly PromptAttachment[]): boolean {
  return (
    attachments.filter(isImage).length <= ATTACHMENT_MAX_ITEMS &&
    attachmentImageBytes(attachments) <= ATTACHMENT_IMAGE_BUDGET
  );
}

export function attachmentsOf(messages: readonly ChatMessage[]): PromptAttachment[] {
  return messages.flatMap(({ attachments = [] }) => attachments);
}

export function isImage({ kind }: PromptAttachment): boolean {
  return kind === "image";
}
