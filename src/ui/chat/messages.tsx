/*
 * Renders the open conversation as a list of messages, with a welcome as its content while it is
 * empty. The conversation is read from the store and not passed in; the parent supplies the
 * settings and the function that draws a message. For each message that function is combined with
 * the editing props from the editing hook, and a run started there calls `onFollow`. A key
 * computed from what is open decides when the list is mounted afresh.
 */
import { memo, type ReactNode, useState } from "react";
import { type ChatTarget, openConversation } from "@/application/conversation/open-chat";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { useAppStore } from "@/ui/app-store";
import { type ConversationWelcome, EmptyConversation } from "@/ui/messages/empty-conversation";
import {
  type MessageEditingProps,
  useConversationMessageEditing,
} from "@/ui/messages/use-message-editing";
import {
  initialConversationListIdentity,
  type ListIdentityInput,
  nextConversationListIdentity,
} from "./list/identity";
import { ConversationMessageList } from "./list/message-list";

/** What differs between the messages of a work and of a library. */
export interface ChatRows {
  readonly render: (message: ChatMessage, editing: MessageEditingProps) => ReactNode;
  /** How many proposals are loaded. */
  readonly loadedDetails: number;
  /** Replaces a work's welcome in an empty conversation. */
  readonly welcome?: ConversationWelcome;
}

interface ChatMessagesProps {
  readonly active: boolean;
  readonly target: ChatTarget;
  /**
   * The memo compares props by identity, so a new object here makes the whole list render again.
   */
  readonly rows: ChatRows;
  readonly hasModel: boolean;
  readonly busy: boolean;
  readonly isRunning: boolean;
  readonly runSettings: AgentRunSettings;
  readonly openRequest: number;
  readonly followRequest: number;
  readonly onFollow: () => void;
  readonly onSuggestion: (text: string) => void;
  readonly onOpenModelSettings: () => void;
}

/**
 * The only part of the page that subscribes to the conversation, which changes 20 times a second
 * while a reply streams. It is memoized, so that typing a prompt leaves it alone.
 */
export const ChatMessages = memo(function ChatMessages({
  active,
  target,
  rows: { render, loadedDetails, welcome },
  hasModel,
  busy,
  isRunning,
  runSettings,
  openRequest,
  followRequest,
  onFollow,
  onSuggestion,
  onOpenModelSettings,
}: ChatMessagesProps) {
  const conversation = useAppStore(openConversation);
  const { propsFor, isEditing, confirmation } = useConversationMessageEditing({
    target,
    conversation,
    active,
    hasModel,
    settings: runSettings,
    onStarted: onFollow,
  });
  // The scope is a library's id or a work's project id, and null for a work target without a
  // selection.
  const listKey = useListKey({
    scope:
      target.kind === "library"
        ? target.selection.libraryId
        : (target.selection?.projectId ?? null),
    sessionId: conversation.activeSessionId,
    openRequest,
    hasMessages: conversation.messages.length > 0,
  });

  // The confirmation stands outside the keyed list, so a new list key does not unmount it.
  // Suggestions need both a model and an idle app; the offer to add a model appears just when
  // there is none.
  return (
    <>
      {confirmation}
      <ConversationMessageList
        key={listKey}
        messages={conversation.messages}
        renderMessage={(message) => render(message, propsFor(message))}
        emptyContent={
          <EmptyConversation
            enabled={hasModel && !busy}
            {...(welcome && { welcome })}
            onSuggestion={onSuggestion}
            onAddModel={hasModel ? undefined : onOpenModelSettings}
          />
        }
        followRequest={followRequest}
        isRunning={isRunning}
        loadedDetails={loadedDetails}
        isEditing={isEditing}
      />
    </>
  );
});

/**
 * Keeps the list's identity in state and moves it on during render, so the new key applies before
 * anything is drawn with the old one.
 */
function useListKey(input: ListIdentityInput): number {
  const [identity, setIdentity] = useState(() => initialConversationListIdentity(input));
  const next = nextConversationListIdentity(identity, input);
  // This relies on getting the same object back when nothing has changed; a fresh one on every
  // call would make React render without end.
  if (next !== identity) setIdentity(next);
  return next.key;
}
