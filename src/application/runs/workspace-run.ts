import type { WorkspaceGate } from "@/application/gate";
import { DONE, type Outcome } from "@/application/outcome";
import type { ProposalDecisions } from "@/application/proposals/decisions";
import type { AgentStateLoader } from "@/application/proposals/loader";
import type { AgentQuestionActions } from "@/application/questions/actions";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { QuillmereService } from "@/application/service";
import type { AppState, StoreAccess } from "@/application/state";
import { pendingAgentQuestionForRun } from "@/domain/agent/question-state";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { Conversation } from "@/domain/conversation/conversation";
import { endedReply, replaceMessage } from "@/domain/conversation/reply-events";
import { ConversationRewriteRecoveryError } from "@/domain/conversation/rewrite";
import type { AppError } from "@/domain/core/app-error";
import type { ExecutionResult, ExecutionStatus } from "@/platform/platform";
import type { AgentTask } from "./execution/coordinator";
import type { RunPlan } from "./plan";
import { createRunProposalQueue, type RunProposalQueue } from "./proposal-queue";
import { ReplyStream } from "./reply-stream";
import { showStoredFacts } from "./stored-facts";

export interface WorkspaceRunOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly conversations: ConversationPersistence;
  readonly service: Pick<QuillmereService, "agent" | "documents">;
  readonly loader: AgentStateLoader;
  readonly decisions: ProposalDecisions;
  readonly questions: Pick<AgentQuestionActions, "cancelAgentQuestionRequest">;
  now(): string;
}

const INTERRUPTED: AppError = {
  code: "unknown",
  message: "后台执行已中断，已保存的内容已保留。你可以重新发送任务。",
};

/**
 * One run of the writing agent: saves the prompt, streams the reply, saves the reply. The gate keeps
 * the work and the session open until it has ended, so the store's conversation is always its own.
 */
export class WorkspaceRun implements AgentTask<void> {
  readonly runId: string;
  private readonly proposals: RunProposalQueue;
  private readonly stream: ReplyStream;
  private isStopped = false;

  constructor(
    private readonly plan: RunPlan,
    /** The prompt that this run replaces, with all that followed it. */
    private readonly rewrittenMessageId: string | null,
    private readonly options: WorkspaceRunOptions,
  ) {
    const { runId, runSettings } = plan.request;
    this.runId = runId;
    const automatic = runSettings?.approvalMode === "auto";
    this.proposals = createRunProposalQueue({ ...options, automatic });
    const { agent } = options.service;
    this.stream = new ReplyStream(plan, { ...options, agent, proposals: this.proposals });
  }

  async work(): Promise<Outcome> {
    const { gate } = this.options;
    try {
      await this.savePrompt();
    } catch (failure) {
      this.takePromptBack(failure);
      return gate.report(failure);
    } finally {
      gate.endRewrite();
    }
    if (this.isStopped) this.updateReply((reply) => endedReply(reply, "cancelled"));
    else await this.stream.read();
    await this.proposals.drain();
    await this.saveReply().catch((failure) => gate.report(failure));
    await this.closeQuestions();
    return DONE;
  }

  startFailed(): void {
    const { store, conversations } = this.options;
    const { conversation } = store.get();
    store.set({
      conversation: restoreUnstartedConversation(this.plan.conversationBefore, conversation),
    });
    // A save of the prompt may be waiting.
    conversations.restoreConversation(conversations.captureConversation());
  }

  stop(): void {
    const { conversations, service } = this.options;
    this.isStopped = true;
    this.stream.flush();
    this.proposals.cancel();
    conversations.flushConversation().catch(() => {}); // its save state shows the failure
    void this.cancelPendingQuestion();
    service.agent.stop(this.runId);
  }

  flushDeltas(): void {
    this.stream.flush();
  }

  status(state: AppState): ExecutionStatus {
    if (pendingAgentQuestionForRun(state.agentQuestionState, this.runId)) return "waiting-user";
    return (this.replyIn(state)?.status ?? "streaming") === "streaming" ? "running" : "saving";
  }

  result(state: AppState, outcome: Outcome): ExecutionResult {
    const status = this.replyIn(state)?.status;
    if (status === "cancelled") return "cancelled";
    const isUnsaved =
      state.conversationSaveError !== null ||
      state.saveState === "error" ||
      state.lastError?.code === "storage";
    if (isUnsaved || outcome.status !== "done" || status !== "complete") return "failed";
    const waitsForAuthor =
      pendingAgentQuestionForRun(state.agentQuestionState, this.runId) !== null ||
      Object.values(state.agentProposalState.proposalsById).some(
        (proposal) => proposal.runId === this.runId && proposal.status === "pending",
      );
    return waitsForAuthor ? "needs-attention" : "completed";
  }

  async recordInterruption(): Promise<void> {
    this.updateReply((reply) =>
      reply.status === "complete" ? reply : { ...reply, error: INTERRUPTED },
    );
    await this.options.conversations.flushConversation().catch(() => {}); // its save state shows it
  }

  private async savePrompt(): Promise<void> {
    const { store, gate, conversations } = this.options;
    const { conversationBefore: expected, conversation } = this.plan;
    await gate.flush();
    if (this.rewrittenMessageId === null) return;
    store.set({ conversation });
    await conversations.replaceConversation({
      ...conversations.captureConversation(),
      writeOptions: { mode: "rewrite", expected, messageId: this.rewrittenMessageId },
    });
  }

  private takePromptBack(failure: unknown): void {
    const { gate, conversations } = this.options;
    this.startFailed();
    if (!(failure instanceof ConversationRewriteRecoveryError)) return;
    // Either conversation may be on disk: nothing is written until a new start has read it.
    conversations.abandonConversation(conversations.captureConversation());
    gate.enterErrorPhase();
  }

  private async saveReply(): Promise<void> {
    const { store, conversations, service, now } = this.options;
    // The first call may only join a save that is failing, and nothing else would try again.
    await conversations.flushConversation().catch(() => conversations.flushConversation());
    await showStoredFacts(store, service.documents, now());
    await conversations.flushConversation();
  }

  private async closeQuestions(): Promise<void> {
    const { gate, loader } = this.options;
    const { request, replyId } = this.plan;
    if (!request.workspace) return;
    // A stop can come while a question or a proposal is being stored, before anybody has heard of it.
    await loader.loadReply(request.workspace.projectId, replyId);
    await this.cancelPendingQuestion();
    await gate.whenFree("run-end");
  }

  private async cancelPendingQuestion(): Promise<void> {
    const { store, questions } = this.options;
    const pending = pendingAgentQuestionForRun(store.get().agentQuestionState, this.runId);
    if (pending) await questions.cancelAgentQuestionRequest(pending.question.id, "stopped");
  }

  private replyIn({ conversation }: AppState): ChatMessage | undefined {
    return conversation.messages.findLast(({ id }) => id === this.plan.replyId);
  }

  private updateReply(update: (reply: ChatMessage) => ChatMessage): void {
    const { store, now } = this.options;
    const { conversation } = store.get();
    store.set({ conversation: replaceMessage(conversation, this.plan.replyId, update, now()) });
  }
}

/** The conversation before a run, with the model and the mode that were chosen since. */
function restoreUnstartedConversation(before: Conversation, current: Conversation): Conversation {
  const { selectedModelId, agentTeamMode } = current;
  if (selectedModelId === before.selectedModelId && agentTeamMode === before.agentTeamMode) {
    return before;
  }
  const { agentTeamMode: _, ...others } = before;
  return { ...others, selectedModelId, ...(agentTeamMode && { agentTeamMode }) };
}
