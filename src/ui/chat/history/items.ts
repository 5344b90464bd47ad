import type { Conversation } from "@/domain/conversation/conversation";
import { conversationSessions } from "@/domain/conversation/sessions";
import { cutText, textStart } from "@/domain/core/text/cut-text";
import { plainLine } from "@/domain/core/text/plain-line";

export interface ConversationHistoryItem {
  /** The session's id. */
  readonly id: string;
  readonly current: boolean;
  readonly title: string;
  readonly preview: string;
  readonly updatedAt: string;
}

const TITLE_MAX_LENGTH = 42;
const PREVIEW_MAX_LENGTH = 76;
/** More than a title or preview can need, with all its marks; a reply may be as long as a chapter. */
const READ_LENGTH = 1000;

/** The sessions that have messages, the newest first. */
export function createConversationHistoryItems(
  conversation: Conversation,
): readonly ConversationHistoryItem[] {
  return conversationSessions(conversation).map(({ id, messages, updatedAt }) => {
    const prompt = messages.find(({ role }) => role === "user");
    const last = messages.findLast(({ content }) => content.trim() !== "");
    return {
      id,
      current: id === conversation.activeSessionId,
      title: lineOf(prompt?.content ?? "未命名对话", TITLE_MAX_LENGTH),
      preview: lineOf(last?.content ?? "", PREVIEW_MAX_LENGTH),
      updatedAt,
    };
  });
}

function lineOf(markdown: string, maxLength: number): string {
  return cutText(plainLine(textStart(markdown, READ_LENGTH)), maxLength);
}

/** "3/5 09:07", in local time. */
export function historyTimeLabel(time: string): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return "";
  const clock = [date.getHours(), date.getMinutes()].map((part) => `${part}`.padStart(2, "0"));
  return `${date.getMonth() + 1}/${date.getDate()} ${clock.join(":")}`;
}
