import { memo, useState } from "react";
import { isRunActive } from "@/application/busy-flags";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import { useAppStore } from "@/ui/app-store";
import { EmptyConversation } from "@/ui/messages/empty-conversation";
import { useConversationMessageEditing } from "@/ui/messages/use-message-editing";
import {
  WorkspaceConversationMessage,
  type WorkspaceConversationMessageProps,
} from "@/ui/messages/workspace-message";
import {
  initialConversationListIdentity,
  type ListIdentityInput,
  nextConversationListIdentity,
} from "./list/identity";
import { ConversationMessageList } from "./list/message-list";
import { type OpenDocument, useProposalActions } from "./use-proposal-actions";

interface ChatMessagesProps {
  readonly active: boolean;
  readonly hasModel: boolean;
  readonly busy: boolean;
  readonly runSettings: AgentRunSettings;
  readonly openRequest: number;
  readonly followRequest: number;
  readonly onFollow: () => void;
  readonly onSuggestion: (text: string) => void;
  readonly onOpenProposalTarget: OpenDocument;
}

/**
 * The only part of the page that subscribes to the conversation, which changes 20 times a second
 * while a reply streams. It is memoized, so that typing a prompt leaves it alone.
 */
export const ChatMessages = memo(function ChatMessages({
  active,
  hasModel,
  busy,
  runSettings,
  openRequest,
  followRequest,
  onFollow,
  onSuggestion,
  onOpenProposalTarget,
}: ChatMessagesProps) {
  const conversation = useAppStore((app) => app.conversation);
  const selection = useAppStore((app) => app.activeDocument);
  const projects = useAppStore((app) => app.workspaceCatalog?.projects);
  const isRunning = useAppStore(isRunActive);
  const proposalsById = useAppStore((app) => app.agentProposalState.proposalsById);
  const proposalActions = useProposalActions(onOpenProposalTarget);
  const projectTitleById = new Map(projects?.map(({ id, title }) => [id, title]));
  const { propsFor, isEditing, confirmation } = useConversationMessageEditing({
    target: { kind: "workspace", selection },
    conversation,
    active,
    hasModel,
    settings: runSettings,
    onStarted: onFollow,
  });
  const listKey = useListKey({
    scope: selection?.projectId ?? null,
    sessionId: conversation.activeSessionId,
    openRequest,
    hasMessages: conversation.messages.length > 0,
  });

  return (
    <>
      {confirmation}
      <ConversationMessageList
        key={listKey}
        messages={conversation.messages}
        renderMessage={(message) => (
          <MessageRow
            {...propsFor(message)}
            {...proposalActions}
            message={message}
            projectTitleById={projectTitleById}
          />
        )}
        emptyContent={<EmptyConversation enabled={hasModel && !busy} onSuggestion={onSuggestion} />}
        followRequest={followRequest}
        isRunning={isRunning}
        loadedDetails={Object.keys(proposalsById).length}
        isEditing={isEditing}
      />
    </>
  );
});

/** Subscribes by itself, so that a run's events reach only the row of its reply. */
const MessageRow = memo(function MessageRow(
  props: Omit<WorkspaceConversationMessageProps, "events" | "proposalState" | "proposalActionIds">,
) {
  const { role, runId } = props.message;
  const events = useAppStore((app) =>
    role === "assistant" && runId === app.activeRunId ? app.liveAgentEvents : undefined,
  );
  const proposalState = useAppStore((app) => app.agentProposalState);
  const proposalActionIds = useAppStore((app) => app.agentProposalActionIds);
  return (
    <WorkspaceConversationMessage
      {...props}
      events={events}
      proposalState={proposalState}
      proposalActionIds={proposalActionIds}
    />
  );
});

function useListKey(input: ListIdentityInput): number {
  const [identity, setIdentity] = useState(() => initialConversationListIdentity(input));
  const next = nextConversationListIdentity(identity, input);
  if (next !== identity) setIdentity(next);
  return next.key;
}
