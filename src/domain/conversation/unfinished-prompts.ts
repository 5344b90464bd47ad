import { cutText, textEnd } from "@/domain/core/text/cut-text";
import type { ChatMessage } from "./chat-message";

const MAX_PROMPTS = 3;
const PROMPT_MAX_LENGTH = 2000;
const REPLY_END_LENGTH = 1000;

/**
 * The newest prompts whose runs were stopped or failed. The history holds complete turns only, so
 * without them a model can't know what "继续" means.
 */
export function unfinishedPrompts(messages: readonly ChatMessage[]): readonly string[] {
  return sinceLastAnswer(messages)
    .filter(({ role }) => role === "user")
    .slice(-MAX_PROMPTS)
    .map(({ content, attachments = [] }) => {
      const note = attachments.length > 0 ? "（当时的附件没有带入本轮）" : "";
      return cutText(content, PROMPT_MAX_LENGTH) + note;
    });
}

/** Where the newest reply to them broke off, so that a model can write on from there. */
export function unfinishedReplyEnd(messages: readonly ChatMessage[]): string {
  const reply = sinceLastAnswer(messages).findLast(
    ({ role, content }) => role === "assistant" && content.trim() !== "",
  );
  return textEnd(reply?.content.trimEnd() ?? "", REPLY_END_LENGTH);
}

function sinceLastAnswer(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  const lastAnswer = messages.findLastIndex(
    ({ role, status }) => role === "assistant" && status === "complete",
  );
  return messages.slice(lastAnswer + 1);
}
