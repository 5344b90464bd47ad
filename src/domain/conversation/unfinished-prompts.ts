import { cutText } from "@/domain/core/text/cut-text";
import type { ChatMessage } from "./chat-message";

const MAX_PROMPTS = 3;
const PROMPT_MAX_LENGTH = 2000;

/**
 * The newest prompts whose runs were stopped or failed. The history holds complete turns only, so
 * without them a model can't know what "继续" means.
 */
export function unfinishedPrompts(messages: readonly ChatMessage[]): readonly string[] {
  const lastAnswer = messages.findLastIndex(
    ({ role, status }) => role === "assistant" && status === "complete",
  );
  return messages
    .slice(lastAnswer + 1)
    .filter(({ role }) => role === "user")
    .slice(-MAX_PROMPTS)
    .map(({ content, attachments = [] }) => {
      const note = attachments.length > 0 ? "（当时的附件没有带入本轮）" : "";
      return cutText(content, PROMPT_MAX_LENGTH) + note;
    });
}
