/*
 * Stops a request that would carry an image to a model without image input, by throwing before
 * anything is returned to the caller.
 */
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { QuillmereError } from "@/domain/core/app-error";
import { resolveModelCapabilities } from "./capabilities";
import type { CustomModelConfig } from "./settings";

/** An image of the history counts too: every request sends it again. */
export function assertAttachmentModel(
  model: CustomModelConfig,
  attachments: readonly PromptAttachment[],
  history: readonly Pick<ChatMessage, "attachments">[],
): void {
  const sendsImage = hasImage(attachments) || history.some((sent) => hasImage(sent.attachments));
  // The capabilities are resolved only once an image is found, so a conversation of plain text
  // passes for every model.
  if (!sendsImage || resolveModelCapabilities(model).input.includes("image")) return;
  throw new QuillmereError(
    "configuration",
    "当前模型不支持图片输入，请切换支持多模态的模型；附件已保留。",
  );
}

/**
 * The default covers messages of the history that have no attachments at all.
 */
function hasImage(attachments: readonly PromptAttachment[] = []): boolean {
  return attachments.some(({ kind }) => kind === "image");
}
