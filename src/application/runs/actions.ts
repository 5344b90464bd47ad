import type { WorkspaceGate } from "@/application/gate";
import { isLibraryOpen } from "@/application/libraries/state";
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
import { QuillmereError } from "@/domain/core/app-error";
import { createAgentExecutionCoordinator } from "./execution/coordinator";
import { planRun, readyModel } from "./plan";
import {
  type Chat,
  createPromptActions,
  type GenerationActions,
  type PromptActionsOptions,
} from "./prompt-actions";
import { showStoredFacts, WorkspaceRun, type WorkspaceRunOptions } from "./workspace-run";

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

/** Sending to the writing agent of the open work. */
export function createGenerationActions(options: WorkspaceRunOptions & PromptActionsOptions) {
  const { store, gate, conversations, service, loader, decisions, delegated, now } = options;

  /** Why the open work could not save the prompt. */
  function lockReason(): unknown {
    const { activeDocument } = store.get();
    try {
      if (activeDocument) service.documents.assertTakesMessages(activeDocument.projectId);
      return null;
    } catch (reason) {
      return reason;
    }
  }

  const chat: Chat = {
    isOpen: (state) => !isLibraryOpen(state),
    readyModel,
    recovery: {
      isDue: () => decisions.needsRecovery || lockReason() !== null,
      async run() {
        await gate.reload.retryLockedWork();
        await decisions.retryRecovery();
        const reason = lockReason();
        if (reason !== null) throw reason;
        await loader.loadConversationState(); // a locked work gives no proposals
      },
    },

    // The storage refuses a rewrite unless its messages are exactly those that are shown.
    async loadWhatWaitsForReview() {
      await conversations.flushConversation();
      await showStoredFacts(store, service.documents, now());
      const loaded = await loader.loadConversationState();
      if (loaded.status === "failed") {
        throw new QuillmereError(loaded.error.code, loaded.error.message);
      }
      const { messages } = store.get().conversation;
      await delegated.load(messages.flatMap(({ libraryProposalRefs = [] }) => libraryProposalRefs));
    },

    plan(input, ids, rewrittenMessageId) {
      const plan = planRun(store.get(), input, ids);
      const run = new WorkspaceRun(plan, rewrittenMessageId, options);
      return { run, conversation: plan.conversation, state: plan.runState };
    },
  };
  return createPromptActions(chat, options);
}
