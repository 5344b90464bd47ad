import { memo, useEffect } from "react";
import { isRunActive } from "@/application/busy-flags";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { useAppStore } from "@/ui/app-store";
import {
  WorkspaceConversationMessage,
  type WorkspaceConversationMessageProps,
} from "@/ui/messages/workspace-message";
import { useConversationResources } from "./composer/references/use-resources";
import { ChatContextSelector } from "./context-selector";
import { type ChatHostProps, ChatPage } from "./page";
import { usePendingQuestion } from "./questions/use-pending-question";
import { type OpenDocument, useProposalActions } from "./use-proposal-actions";
import { useSelectedModel } from "./use-selected-model";
import { useSetupNotice } from "./use-setup-notice";

interface AssistantScreenProps extends ChatHostProps {
  readonly onOpenProposalTarget: OpenDocument;
  readonly onOpenLibraryTarget: (selection: LibrarySelection) => void;
}

/** The chat page of the open work. */
export function AssistantScreen({
  onOpenProposalTarget,
  onOpenLibraryTarget,
  ...host
}: AssistantScreenProps) {
  const { active } = host;
  const selection = useAppStore((app) => app.activeDocument);
  const projectId = selection?.projectId ?? null;
  const projects = useAppStore((app) => app.workspaceCatalog?.projects);
  const isRunning = useAppStore(isRunActive);
  const proposalsById = useAppStore((app) => app.agentProposalState.proposalsById);
  const delegated = useAppStore((app) => app.delegatedLibraryProposals);
  const sendPrompt = useAppStore((app) => app.sendPrompt);
  const stopRun = useAppStore((app) => app.stopRun);
  const selectModel = useAppStore((app) => app.selectModel);
  const selectWebSearch = useAppStore((app) => app.selectWebSearch);

  const { resources, retry } = useConversationResources(active, projectId);
  const { question, questionPanel } = usePendingQuestion();
  const proposalActions = useProposalActions(onOpenProposalTarget);
  const projectTitleById = new Map(projects?.map(({ id, title }) => [id, title]));
  useAgentWorkspaceState(active, projectId);
  useSetupNotice(active, useSelectedModel().hasModel);

  return (
    <ChatPage
      {...host}
      target={{ kind: "workspace", selection }}
      actions={{ sendPrompt, stopRun, selectModel, selectWebSearch }}
      isRunning={isRunning}
      rows={{
        loadedDetails: Object.keys(proposalsById).length + Object.keys(delegated).length,
        render: (message, editing) => (
          <MessageRow
            {...editing}
            {...proposalActions}
            message={message}
            projectTitleById={projectTitleById}
            onOpenLibraryTarget={onOpenLibraryTarget}
          />
        ),
      }}
      resources={resources}
      onRetryResources={retry}
      hasQuestion={question !== null}
      questionPanel={questionPanel}
      renderContextSelector={(busy) => <ChatContextSelector busy={busy} />}
    />
  );
}

/** Loads the proposals and questions of the conversation in view. The store reports a failure. */
function useAgentWorkspaceState(active: boolean, projectId: string | null): void {
  const sessionId = useAppStore((app) => app.conversation.activeSessionId);
  const load = useAppStore((app) => app.loadAgentWorkspaceState);
  // biome-ignore lint/correctness/useExhaustiveDependencies: again for each conversation
  useEffect(() => {
    if (active && projectId !== null) void load();
  }, [active, projectId, sessionId, load]);
}

/** Subscribes by itself, so that a run's events reach only the row of its reply. */
const MessageRow = memo(function MessageRow(
  props: Omit<
    WorkspaceConversationMessageProps,
    "events" | "isRunning" | "proposalState" | "proposalActionIds"
  >,
) {
  const { role, runId } = props.message;
  const isRunning = useAppStore((app) => role === "assistant" && runId === app.activeRunId);
  const events = useAppStore((app) => (isRunning ? app.liveAgentEvents : undefined));
  const proposalState = useAppStore((app) => app.agentProposalState);
  const proposalActionIds = useAppStore((app) => app.agentProposalActionIds);
  return (
    <WorkspaceConversationMessage
      {...props}
      events={events}
      isRunning={isRunning}
      proposalState={proposalState}
      proposalActionIds={proposalActionIds}
    />
  );
});
