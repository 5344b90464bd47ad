import {
  type Conversation,
  type ConversationSession,
  isUnread,
  type UnreadSession,
} from "@/domain/conversation/conversation";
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
  /** Until its lines are read from the disk, which its row does when it appears. */
  readonly unread?: UnreadSession;
}

const TITLE_MAX_LENGTH = 42;
const PREVIEW_MAX_LENGTH = 76;
/** More than a title or preview can need, with all its marks; a reply may be as long as a chapter. */
const READ_LENGTH = 1000;

/** The sessions that have messages, the newest first. */
export function createConversationHistoryItems(
  conversation: Conversation,
): readonly ConversationHistoryItem[] {
  return conversationSessions(conversation).map((session) =>
    isUnread(session)
      ? { ...placeholder(session, "正在读取…", TWO_LINES), unread: session }
      : historyItem(session, session.id === conversation.activeSessionId),
  );
}

export function historyItem(
  { id, messages, updatedAt }: ConversationSession,
  current = false,
): ConversationHistoryItem {
  const prompt = messages.find(({ role }) => role === "user");
  const last = messages.findLast(({ content }) => content.trim() !== "");
  return {
    id,
    current,
    title: lineOf(prompt?.content || "未命名对话", TITLE_MAX_LENGTH),
    preview: lineOf(last?.content ?? "", PREVIEW_MAX_LENGTH),
    updatedAt,
  };
}

/** It stays in the list, so that the author can delete it. */
export function unreadableHistoryItem(session: UnreadSession): ConversationHistoryItem {
  return placeholder(session, "无法读取的对话", "记录已损坏，或暂时无法读取。其他对话不受影响。");
}

/** As high as most previews, so that the list stays where it is. */
const TWO_LINES = "\u00a0\n\u00a0";

function placeholder({ id }: UnreadSession, title: string, preview: string) {
  return { id, current: false, title, preview, updatedAt: "" };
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
