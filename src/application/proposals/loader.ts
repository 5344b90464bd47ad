import { BUSY, DONE, failed, type Outcome } from "@/application/outcome";
import type { AppState, StoreAccess } from "@/application/state";
import {
  replaceProjectAgentQuestions,
  settledAgentQuestionIds,
} from "@/domain/agent/questions/state";
import type { AgentStatePort, AgentWorkspaceScope } from "@/domain/agent/state-port";
import { type ChatMessage, MAX_PROPOSALS_PER_MESSAGE } from "@/domain/conversation/chat-message";
import { QuillmereError, toAppError } from "@/domain/core/app-error";
import { isActiveProposalStatus } from "@/domain/proposals/proposal";
import {
  markAgentProposalReferences,
  type ProposalReferenceLoad,
  projectAgentProposals,
  replaceProjectAgentProposals,
} from "@/domain/proposals/state";
import { recoveryWarning } from "@/domain/workspace/recovery-warning";

interface ConversationLoad {
  readonly projectId: string;
  scope: AgentWorkspaceScope;
  /** What the pass that is under way reads may be out of date. */
  needsAnotherPass: boolean;
}

/**
 * Brings stored proposals and questions into the store. A late result does no harm: an older revision
 * never replaces a newer one, a settled question is never reopened, and works do not share ids.
 */
export class AgentStateLoader {
  private current: { load: ConversationLoad; outcome: Promise<Outcome> } | null = null;

  constructor(
    private readonly store: StoreAccess,
    private readonly agentState: Pick<AgentStatePort, "loadWorkspaceState">,
  ) {}

  /** Loads what the open conversation shows. Concurrent calls share one load. */
  async loadConversationState(): Promise<Outcome> {
    const state = this.store.get();
    const projectId = state.activeDocument?.projectId;
    if (projectId === undefined) return BUSY;
    const scope = conversationScope(state);
    if (this.current?.load.projectId === projectId) {
      const { load, outcome } = this.current;
      load.scope = joinedScope(load.scope, scope);
      load.needsAnotherPass = true;
      this.mark(scope, "loading");
      return outcome;
    }
    const load = { projectId, scope, needsAnotherPass: false };
    const outcome = this.loadUntilCurrent(load);
    this.current = { load, outcome };
    return outcome;
  }

  /** Loads one proposal, and those that it may have superseded, without opening all the others. */
  loadProposal(projectId: string, proposalId: string): Promise<Outcome> {
    const proposalIds = [...new Set([proposalId, ...this.unsettledIds(projectId)])];
    return this.load(projectId, { proposalIds, assistantMessageIds: [] });
  }

  /** Loads all that one reply has staged or asked, also what its events did not report. */
  loadReply(projectId: string, messageId: string): Promise<Outcome> {
    const proposalIds = this.unsettledIds(projectId);
    return this.load(projectId, { proposalIds, assistantMessageIds: [messageId] });
  }

  private async loadUntilCurrent(load: ConversationLoad): Promise<Outcome> {
    let outcome: Outcome;
    do {
      load.needsAnotherPass = false;
      outcome = await this.load(load.projectId, load.scope);
    } while (load.needsAnotherPass);
    if (this.current?.load === load) this.current = null;
    return outcome;
  }

  private async load(projectId: string, scope: AgentWorkspaceScope): Promise<Outcome> {
    const { get, set } = this.store;
    this.mark(scope, "loading");
    try {
      const settledQuestionIds = settledAgentQuestionIds(get().agentQuestionState);
      const query = { ...scope, settledQuestionIds };
      const loaded = await this.agentState.loadWorkspaceState(projectId, query);
      const { proposals, questions, warnings } = loaded;
      if ([loaded, ...proposals, ...questions].some((record) => record.projectId !== projectId)) {
        throw new QuillmereError("protocol", "智能体状态与请求作品不匹配。");
      }
      const { agentProposalState, agentQuestionState, recoveryWarnings } = get();
      const merged = replaceProjectAgentProposals(agentProposalState, projectId, proposals);
      set({
        agentProposalState: markAgentProposalReferences(merged, scope.proposalIds, "ready"),
        agentQuestionState: replaceProjectAgentQuestions(agentQuestionState, projectId, questions),
        ...(warnings.length > 0 && {
          recoveryWarnings: [...recoveryWarnings, ...warnings.map(recoveryWarning)],
        }),
      });
      return DONE;
    } catch (failure) {
      const error = toAppError(failure);
      this.mark(scope, "error");
      if (get().activeDocument?.projectId === projectId) set({ lastError: error });
      return failed(error);
    }
  }

  private unsettledIds(projectId: string): readonly string[] {
    return projectAgentProposals(this.store.get().agentProposalState, projectId)
      .filter(({ status }) => isActiveProposalStatus(status))
      .map(({ id }) => id);
  }

  private mark({ proposalIds }: AgentWorkspaceScope, load: ProposalReferenceLoad): void {
    const before = this.store.get().agentProposalState;
    const agentProposalState = markAgentProposalReferences(before, proposalIds, load);
    if (agentProposalState !== before) this.store.set({ agentProposalState });
  }
}

function conversationScope({ conversation: { messages } }: AppState): AgentWorkspaceScope {
  return {
    proposalIds: [...new Set(messages.flatMap(({ proposalIds }) => proposalIds))],
    assistantMessageIds: messages.filter(mayHaveMore).map(({ id }) => id),
  };
}

/**
 * A kill leaves questions open, and can come between storing a proposal and naming it in its reply. A
 * reply that the author has stopped has no error, and names all of its proposals.
 */
function mayHaveMore({ role, status, error, proposalIds }: ChatMessage): boolean {
  const wasKilled = status === "streaming" || (status === "cancelled" && error !== undefined);
  return role === "assistant" && (wasKilled || proposalIds.length === MAX_PROPOSALS_PER_MESSAGE);
}

function joinedScope(one: AgentWorkspaceScope, other: AgentWorkspaceScope): AgentWorkspaceScope {
  return {
    proposalIds: [...new Set([...one.proposalIds, ...other.proposalIds])],
    assistantMessageIds: [...new Set([...one.assistantMessageIds, ...other.assistantMessageIds])],
  };
}
