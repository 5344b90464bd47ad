import type { WorkspaceGate } from "@/application/gate";
import type { Outcome } from "@/application/outcome";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { Conversation } from "@/domain/conversation/conversation";
import { replaceMessage } from "@/domain/conversation/replies/events";
import { ConversationRewriteRecoveryError } from "@/domain/conversation/rewrite";
import type { AppError } from "@/domain/core/app-error";
import type { ExecutionResult, ExecutionStatus } from "@/platform/platform";
import type { ExchangePlan } from "./plan";

interface ExchangeOptions {
  readonly gate: WorkspaceGate;
  readonly conversations: ConversationPersistence;
  now(): string;
}

interface EndOfRun {
  readonly isUnsaved: boolean;
  readonly waitsForAuthor: boolean;
}

const INTERRUPTED: AppError = {
  code: "unknown",
  message: "后台执行已中断，已保存的内容已保留。你可以重新发送任务。",
};

/**
 * A prompt and its reply in the conversation of a work or a library. The gate keeps that
 * conversation open until the run has ended, so the store's conversation is always this one's.
 */
export class Exchange {
  constructor(
    private readonly plan: ExchangePlan,
    /** The prompt that this one replaces, with all that followed it. */
    private readonly rewrittenMessageId: string | null,
    private readonly options: ExchangeOptions,
  ) {}

  get reply(): ChatMessage | undefined {
    const { messages } = this.options.conversations.shown.conversation;
    return messages.findLast(({ id }) => id === this.plan.replyId);
  }

  get status(): ExecutionStatus {
    return (this.reply?.status ?? "streaming") === "streaming" ? "running" : "saving";
  }

  /** How the run has ended, for the notification. */
  result(outcome: Outcome, { isUnsaved, waitsForAuthor }: EndOfRun): ExecutionResult {
    const status = this.reply?.status;
    if (status === "cancelled") return "cancelled";
    if (isUnsaved || outcome.status !== "done" || status !== "complete") return "failed";
    return waitsForAuthor ? "needs-attention" : "completed";
  }

  /** Saves the prompt after what `flush` saves. Gives null, or the failure that took it back. */
  async savePrompt(flush: () => Promise<void>): Promise<Outcome<never> | null> {
    const { gate, conversations } = this.options;
    try {
      await flush();
      if (this.rewrittenMessageId !== null) await this.rewrite(this.rewrittenMessageId);
      return null;
    } catch (failure) {
      this.takePromptBack();
      if (failure instanceof ConversationRewriteRecoveryError) {
        // Either conversation may be on disk: nothing is written until a new start has read it.
        conversations.abandonConversation(conversations.captureConversation());
        gate.enterErrorPhase();
      }
      return gate.report(failure);
    } finally {
      gate.endRewrite();
    }
  }

  takePromptBack(): void {
    const { conversations } = this.options;
    conversations.showConversation(
      restoreUnstartedConversation(this.plan.conversationBefore, conversations.shown.conversation),
    );
    // A save of the prompt may be waiting.
    conversations.restoreConversation(conversations.captureConversation());
  }

  updateReply(update: (reply: ChatMessage) => ChatMessage): void {
    const { conversations, now } = this.options;
    conversations.showConversation(
      replaceMessage(conversations.shown.conversation, this.plan.replyId, update, now()),
    );
  }

  saveReply(): Promise<void> {
    const { conversations } = this.options;
    // The first call may only join a save that is failing, and nothing else would try again.
    return conversations.flushConversation().catch(() => conversations.flushConversation());
  }

  async recordInterruption(): Promise<void> {
    this.updateReply((reply) =>
      reply.status === "complete" ? reply : { ...reply, error: INTERRUPTED },
    );
    await this.options.conversations.flushConversation().catch(() => {}); // its save state shows it
  }

  private async rewrite(messageId: string): Promise<void> {
    const { conversations } = this.options;
    const { conversationBefore: expected, conversation } = this.plan;
    conversations.showConversation(conversation);
    await conversations.replaceConversation({
      ...conversations.captureConversation(),
      writeOptions: { mode: "rewrite", expected, messageId },
    });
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
