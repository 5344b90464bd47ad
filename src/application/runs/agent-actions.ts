import type { WorkspaceGate } from "@/application/gate";
import {
  type AgentProposalActions,
  createAgentProposalActions,
} from "@/application/proposals/actions";
import { ProposalDecisions } from "@/application/proposals/decisions";
import { AgentStateLoader } from "@/application/proposals/loader";
import {
  type AgentResourceActions,
  createAgentResourceActions,
} from "@/application/proposals/resource-actions";
import {
  type AgentQuestionActions,
  createAgentQuestionActions,
} from "@/application/questions/actions";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { QuillmereService } from "@/application/service";
import type { ObservableStore } from "@/application/state";
import {
  type AgentTeamAuthoringActions,
  createAgentTeamAuthoring,
} from "@/application/teams/authoring";
import { createGenerationActions } from "./actions";
import { createAgentExecutionCoordinator } from "./execution/coordinator";
import type { GenerationActions } from "./prompt-actions";
import type { WorkspaceRunOptions } from "./workspace-run";

export type AgentActions = GenerationActions &
  AgentProposalActions &
  AgentQuestionActions &
  AgentTeamAuthoringActions &
  AgentResourceActions;

interface AgentActionsOptions {
  readonly store: ObservableStore;
  readonly gate: WorkspaceGate;
  readonly conversations: ConversationPersistence;
  readonly service: Pick<
    QuillmereService,
    | "agent"
    | "agentState"
    | "resourceState"
    | "questions"
    | "executionHost"
    | "agentTeams"
    | "documents"
  >;
  readonly delegated: WorkspaceRunOptions["delegated"];
  createId(): string;
  now(): string;
}

/** The slices for runs, proposals and questions, which share one loader and one decision queue. */
export function createAgentActions(options: AgentActionsOptions) {
  const { store, gate, service, now } = options;
  const { agentState, executionHost: host } = service;
  const loader = new AgentStateLoader(store, agentState);
  const decisions = new ProposalDecisions({ store, gate, loader, agentState });
  const questions = createAgentQuestionActions({
    store,
    gate,
    loader,
    questions: service.questions,
    now,
  });
  const execution = createAgentExecutionCoordinator({ host, store, gate, decisions });
  const generation = createGenerationActions({
    ...options,
    loader,
    decisions,
    questions,
    execution,
  });
  const authoring = createAgentTeamAuthoring({ ...options, execution });
  return {
    ...generation,
    ...authoring,
    stopRun() {
      // Only one of them can be running.
      generation.stopRun();
      authoring.stopAgentTeamAuthoring();
    },
    ...createAgentProposalActions(decisions, loader),
    ...createAgentResourceActions(store, service.resourceState),
    ...questions,
    execution,
  };
}
