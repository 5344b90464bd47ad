import type { WorkspaceGate } from "@/application/gate";
import { DONE, type Outcome } from "@/application/outcome";
import type { ProposalDecisions } from "@/application/proposals/decisions";
import type { AgentStateLoader } from "@/application/proposals/loader";
import type { AgentQuestionActions } from "@/application/questions/actions";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { QuillmereService } from "@/application/service";
import type { AppState, StoreAccess } from "@/application/state";
import { pendingAgentQuestionForRun } from "@/domain/agent/questions/state";
import type { LibraryProposalReference } from "@/domain/conversation/chat-message";
import { mergeConversationCommittedFacts } from "@/domain/conversation/committed-facts";
import { normalizeInterruptedConversation } from "@/domain/conversation/interrupted-work";
import { endedReply, withProposalId } from "@/domain/conversation/replies/events";
import { isActiveProposalStatus } from "@/domain/proposals/proposal";
import { agentProposalsForMessage } from "@/domain/proposals/state";
import type { ExecutionResult, ExecutionStatus } from "@/platform/platform";
import { Exchange } from "./exchange";
import type { RunPlan } from "./plan";
import type { ChatRun } from "./prompt-actions";
import { ReplyStream } from "./reply-stream";

export interface WorkspaceRunOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly conversations: ConversationPersistence;
  readonly service: Pick<QuillmereService, "agent" | "documents">;
  readonly loader: AgentStateLoader;
  readonly decisions: ProposalDecisions;
  readonly questions: Pick<AgentQuestionActions, "cancelAgentQuestionRequest">;
  /** The proposals that the run's delegates make for libraries. */
  readonly delegated: {
    load(references: readonly LibraryProposalReference[]): Promise<void>;
    refreshCatalog(): Promise<void>;
  };
  now(): string;
}

/** One run of the writing agent: saves the prompt, streams the reply, saves the reply. */
export class WorkspaceRun implements ChatRun {
  readonly runId: string;
  private readonly exchange: Exchange;
  private readonly stream: ReplyStream;
  private isStopped = false;

  constructor(
    private readonly plan: RunPlan,
    rewrittenMessageId: string | null,
    private readonly options: WorkspaceRunOptions,
  ) {
    this.runId = plan.request.runId;
    this.exchange = new Exchange(plan, rewrittenMessageId, options);
    this.stream = new ReplyStream(plan, options);
  }

  async work(): Promise<Outcome> {
    const { gate } = this.options;
    const refusal = await this.exchange.savePrompt(() => gate.flush());
    if (refusal) return refusal;
    if (this.isStopped) this.exchange.updateReply((reply) => endedReply(reply, "cancelled"));
    else await this.stream.read();
    await this.saveReply().catch((failure) => gate.report(failure));
    await this.showDelegatedProposals().catch((failure) => gate.report(failure));
    await this.closeQuestions();
    return DONE;
  }

  startFailed(): void {
    this.exchange.takePromptBack();
  }

  stop(): void {
    const { conversations, service } = this.options;
    this.isStopped = true;
    this.stream.stop();
    conversations.flushConversation().catch(() => {}); // its save state shows the failure
    void this.cancelPendingQuestion();
    service.agent.stop(this.runId);
  }

  flushDeltas(): void {
    this.stream.flush();
  }

  status(state: AppState): ExecutionStatus {
    if (pendingAgentQuestionForRun(state.agentQuestionState, this.runId)) return "waiting-user";
    return this.exchange.status;
  }

  result(state: AppState, outcome: Outcome): ExecutionResult {
    const isUnsaved =
      state.conversationSaveError !== null ||
      state.saveState === "error" ||
      state.lastError?.code === "storage";
    const waitsForAuthor =
      pendingAgentQuestionForRun(state.agentQuestionState, this.runId) !== null ||
      [
        ...Object.values(state.agentProposalState.proposalsById),
        ...Object.values(state.delegatedLibraryProposals),
      ].some((proposal) => proposal.runId === this.runId && proposal.status === "pending");
    return this.exchange.result(outcome, { isUnsaved, waitsForAuthor });
  }

  recordInterruption(): Promise<void> {
    return this.exchange.recordInterruption();
  }

  private async saveReply(): Promise<void> {
    const { store, conversations, service, now } = this.options;
    await this.exchange.saveReply();
    await showStoredFacts(store, service.documents, now());
    await conversations.flushConversation();
  }

  /** Under automatic approval they have changed the libraries already. */
  private async showDelegatedProposals(): Promise<void> {
    const references = this.exchange.reply?.libraryProposalRefs ?? [];
    if (references.length === 0) return;
    await this.options.delegated.load(references);
    await this.options.delegated.refreshCatalog();
  }

  private async closeQuestions(): Promise<void> {
    const { gate, loader } = this.options;
    const { request, replyId } = this.plan;
    if (!request.workspace) return;
    // A stop can come while a question or a proposal is being stored, before anybody has heard of it.
    await loader.loadReply(request.workspace.projectId, replyId);
    await this.nameProposals();
    await this.cancelPendingQuestion();
    await gate.whenFree("run-end");
  }

  /** A failed save can keep a proposal from its reply, through which a later start finds its card. */
  private async nameProposals(): Promise<void> {
    const { store, conversations } = this.options;
    const { reply } = this.exchange;
    if (!reply) return;
    const { proposals } = agentProposalsForMessage(store.get().agentProposalState, reply);
    const waiting = proposals.filter(({ status }) => isActiveProposalStatus(status));
    const naming = waiting.reduce((named, { id }) => withProposalId(named, id), reply);
    if (naming === reply) return;
    this.exchange.updateReply(() => naming);
    await conversations.flushConversation().catch(() => {}); // its save state shows the failure
  }

  private async cancelPendingQuestion(): Promise<void> {
    const { store, questions } = this.options;
    const pending = pendingAgentQuestionForRun(store.get().agentQuestionState, this.runId);
    if (pending) await questions.cancelAgentQuestionRequest(pending.question.id, "stopped");
  }
}

/**
 * The storage adds a proposal to its reply when it is staged, and a stop may swallow the event that
 * says so. This brings such facts into the shown conversation, which must be saved before.
 * No reply may be streaming.
 */
export async function showStoredFacts(
  { get, set }: StoreAccess,
  documents: QuillmereService["documents"],
  now: string,
): Promise<void> {
  const { activeDocument } = get();
  if (activeDocument === null) return;
  const stored = await documents.readConversation(activeDocument);
  const merged = mergeConversationCommittedFacts(get().conversation, stored);
  // A prompt that was taken back may have reached the disk, with a reply that no run will end.
  set({ conversation: normalizeInterruptedConversation(merged, now) });
}
