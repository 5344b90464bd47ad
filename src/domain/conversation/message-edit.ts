import { QuillmereError } from "@/domain/core/app-error";
import type { ChatMessage } from "./chat-message";
import type { Conversation } from "./conversation";

export const MESSAGE_EDIT_MAX_LENGTH = 20_000;

/** A new text for a prompt that was sent before. */
export interface MessageEdit {
  readonly sessionId: string;
  readonly messageId: string;
  /** The prompt as it was when the edit began. */
  readonly originalContent: string;
  readonly content: string;
}

/** The messages before the edited one. Fails when the edit is empty, too long or out of date. */
export function rewritePrefix(
  { activeSessionId, messages }: Conversation,
  edit: MessageEdit,
): readonly ChatMessage[] {
  const at = messages.findIndex(({ id }) => id === edit.messageId);
  const message = messages[at];
  const { length } = edit.content.trim();
  const isValid =
    activeSessionId === edit.sessionId &&
    message?.role === "user" &&
    message.status !== "streaming" &&
    message.content === edit.originalContent &&
    (length > 0 || Boolean(message.attachments?.length)) &&
    length <= MESSAGE_EDIT_MAX_LENGTH;
  if (!isValid) throw new QuillmereError("storage", "消息已变化或内容无效，请重新打开编辑。");
  return messages.slice(0, at);
}
