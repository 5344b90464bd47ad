import { useEffect, useState } from "react";
import type { ConversationSession, UnreadSession } from "@/domain/conversation/conversation";
import { type ConversationHistoryItem, historyItem, unreadableHistoryItem } from "./items";

export type ReadExcerpt = (sessionId: string) => Promise<ConversationSession | null>;

/** Keyed weakly by the unread session: when it may have changed, there is another one in its place. */
const read = new WeakMap<UnreadSession, ConversationHistoryItem>();

/** The item with its lines, which are read when its row appears: a work has hundreds of conversations. */
export function useReadItem(
  item: ConversationHistoryItem,
  readExcerpt: ReadExcerpt,
): ConversationHistoryItem {
  const { unread } = item;
  const [outcome, setOutcome] = useState<"read" | "failed" | null>(null);
  useEffect(() => {
    if (!unread || read.has(unread)) return;
    readExcerpt(unread.id).then(
      (session) => {
        if (session) read.set(unread, historyItem(session));
        setOutcome("read");
      },
      () => setOutcome("failed"),
    );
  }, [unread, readExcerpt]);
  if (!unread) return item;
  return read.get(unread) ?? (outcome === "failed" ? unreadableHistoryItem(unread) : item);
}
