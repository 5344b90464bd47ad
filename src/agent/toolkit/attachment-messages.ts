import type {
  ConversationMessage,
  ImageContent,
  UserMessage,
} from "@/agent/transport/messages/message";
import { pendingReply } from "@/agent/transport/messages/model";
import {
  type ImageAttachment,
  type PromptAttachment,
  promptWithAttachments,
  validatePromptAttachments,
} from "@/domain/conversation/attachments/attachments";
import { withImagesLeftOut } from "@/domain/conversation/attachments/history";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { QuillmereError } from "@/domain/core/app-error";
import type { CustomModelConfig } from "@/domain/models/settings";

export interface AttachmentImageReader {
  /** The stored image's bytes as Base64. */
  readImage(attachment: ImageAttachment): Promise<string>;
}

/** A prompt as a model gets it: text files inside its text, images as parts after it. */
export async function attachmentUserMessage(
  text: string,
  given: readonly PromptAttachment[] = [],
  reader?: AttachmentImageReader,
): Promise<UserMessage> {
  const attachments = validatePromptAttachments(given);
  const timestamp = Date.now();
  if (attachments.length === 0) return { role: "user", content: text, timestamp };
  const images: ImageContent[] = [];
  for (const attachment of attachments) {
    if (attachment.kind === "image") images.push(await imagePart(attachment, reader));
  }
  const written = { type: "text", text: promptWithAttachments(text, attachments) } as const;
  return { role: "user", content: [written, ...images], timestamp };
}

/**
 * The complete messages of a stored conversation, with their attachments. An image whose file is lost is
 * left out: it would end every later run of the conversation.
 */
export async function attachmentHistory(
  messages: readonly ChatMessage[],
  model: CustomModelConfig,
  reader?: AttachmentImageReader,
): Promise<ConversationMessage[]> {
  const history: ConversationMessage[] = [];
  for (const stored of messages) {
    const [plain] = toAgentMessages([stored], model);
    if (plain?.role === "user" && stored.attachments?.length) {
      const images = await readableImages(stored.attachments, reader);
      const kept = stored.attachments.filter(({ id, kind }) => kind !== "image" || images.has(id));
      const { content: text } = withImagesLeftOut(stored, kept);
      const known = { readImage: async ({ id }: ImageAttachment) => images.get(id) ?? "" };
      const { content } = await attachmentUserMessage(text, kept, known);
      history.push({ ...plain, content });
    } else if (plain) history.push(plain);
  }
  return history;
}

/** The complete messages of a stored conversation, as if this model had written its replies. */
export function toAgentMessages(
  messages: readonly Pick<ChatMessage, "role" | "content" | "status" | "createdAt">[],
  { api, provider, modelId }: Pick<CustomModelConfig, "api" | "provider" | "modelId">,
): ConversationMessage[] {
  return messages
    .filter(({ status }) => status === "complete")
    .map(({ role, content, createdAt }) => {
      const created = Date.parse(createdAt);
      const timestamp = Number.isNaN(created) ? Date.now() : created;
      if (role === "user") return { role, content, timestamp };
      return {
        ...pendingReply({ api, provider, id: modelId }, timestamp),
        content: [{ type: "text", text: content }],
        stopReason: "stop",
      };
    });
}

/** By the attachment's id: its bytes as Base64. */
async function readableImages(
  attachments: readonly PromptAttachment[],
  reader: AttachmentImageReader | undefined,
): Promise<ReadonlyMap<string, string>> {
  const images = new Map<string, string>();
  for (const attachment of attachments) {
    if (attachment.kind !== "image") continue;
    if (!reader) throw noReader();
    const data = await reader.readImage(attachment).catch(() => null);
    if (data !== null) images.set(attachment.id, data);
  }
  return images;
}

async function imagePart(
  image: ImageAttachment,
  reader: AttachmentImageReader | undefined,
): Promise<ImageContent> {
  if (!reader) throw noReader();
  return { type: "image", data: await reader.readImage(image), mimeType: image.mediaType };
}

function noReader(): QuillmereError {
  return new QuillmereError("configuration", "图片读取服务不可用，请重新启动应用。");
}
