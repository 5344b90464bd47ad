import { isBlocked } from "@/application/busy-flags";
import { openConversation, UNREADABLE_CONVERSATION } from "@/application/conversation/open-chat";
import type { WorkspaceGate } from "@/application/gate";
import { BUSY, type Outcome } from "@/application/outcome";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { AppState, StoreAccess } from "@/application/state";
import {
  type PromptAttachment,
  validatePromptAttachments,
} from "@/domain/conversation/attachments/attachments";
import type { Conversation } from "@/domain/conversation/conversation";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { AgentExecutionCoordinator, AgentTask } from "./execution/coordinator";
import type { RunIds, RunInput, RunOptions } from "./plan";
import { assertRewriteReviews, assertRewriteTarget, type RewriteRequest } from "./rewrite-checks";

/**
 * Both ways of sending resolve when the run has ended. "done" means that the prompt was sent: what
 * became of the reply is recorded on its message. Otherwise the conversation is as it was.
 */
export interface GenerationActions {
  sendPrompt(
    prompt: string,
    options?: RunOptions,
    attachments?: readonly PromptAttachment[],
  ): Promise<Outcome>;
  /** Sends an edited prompt in place of the old one and of all that followed it. */
  rewritePrompt(request: RewriteRequest, options?: RunOptions): Promise<Outcome>;
  stopRun(): void;
}

export interface ChatRun extends AgentTask<void> {
  flushDeltas(): void;
}

/** What differs between the chat of a work and that of a library. */
export interface Chat {
  isOpen(state: AppState): boolean;
  /** Fails with what the author has to set up. */
  readyModel(state: AppState): CustomModelConfig;
  /** What must be repaired before the next prompt. */
  readonly recovery?: { isDue(): boolean; run(): Promise<void> };
  loadWhatWaitsForReview(): Promise<void>;
  /** Changes nothing. `conversation` ends with the prompt and its empty reply. */
  plan(
    input: RunInput,
    ids: RunIds,
    rewrittenMessageId: string | null,
  ): { run: ChatRun; conversation: Conversation; state: Partial<AppState> };
}

export interface PromptActionsOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly conversations: ConversationPersistence;
  readonly execution: AgentExecutionCoordinator;
  createId(): string;
  now(): string;
}

export function createPromptActions(
  chat: Chat,
  { store: { get, set }, gate, conversations, execution, createId, now }: PromptActionsOptions,
): GenerationActions & {
  /** Puts the text that is waiting for its batch into the conversation. */
  flushRunDeltas(): void;
} {
  let currentRun: ChatRun | null = null;
  const mayBegin = (activity: "prompt" | "rewrite") =>
    chat.isOpen(get()) && !isBlocked(get(), activity);

  async function sendPrompt(
    text: string,
    options: RunOptions = {},
    given: readonly PromptAttachment[] = [],
  ): Promise<Outcome> {
    try {
      const prompt = text.trim();
      const attachments = validatePromptAttachments(given);
      if ((prompt === "" && attachments.length === 0) || !mayBegin("prompt")) return BUSY;
      if (conversations.shown.isUnreadable) return gate.refuse(UNREADABLE_CONVERSATION);
      if (chat.recovery?.isDue()) await chat.recovery.run();
      if (!mayBegin("prompt")) return BUSY;
      const model = chat.readyModel(get());
      const earlierMessages = openConversation(get()).messages;
      return await start({ prompt, attachments, options, model, earlierMessages }, null);
    } catch (failure) {
      return gate.report(failure);
    }
  }

  async function rewritePrompt(
    request: RewriteRequest,
    options: RunOptions = {},
  ): Promise<Outcome> {
    const prompt = request.content.trim();
    const edited = openConversation(get()).messages.find(({ id }) => id === request.messageId);
    const attachments = edited?.attachments ?? [];
    if (!mayBegin("rewrite") || (prompt === "" && attachments.length === 0)) return BUSY;
    try {
      const model = chat.readyModel(get());
      if (chat.recovery?.isDue()) await chat.recovery.run();
      if (!mayBegin("rewrite")) return BUSY;
      assertRewriteTarget(get(), request);
      gate.beginRewrite();
      await chat.loadWhatWaitsForReview();
      const earlierMessages = assertRewriteTarget(get(), request);
      assertRewriteReviews(get());
      const input = { prompt, attachments, options, model, earlierMessages };
      return await start(input, request.messageId);
    } catch (failure) {
      gate.endRewrite();
      return gate.report(failure);
    }
  }

  async function start(input: RunInput, rewrittenMessageId: string | null): Promise<Outcome> {
    const ids = { runId: createId(), promptId: createId(), createdAt: now() };
    const { run, conversation, state } = chat.plan(input, ids, rewrittenMessageId);
    currentRun = run;
    gate.beginRun(run.runId);
    set(state);
    // A rewrite shows its conversation only once the old one is safe on disk.
    if (rewrittenMessageId === null) conversations.showConversation(conversation);
    const outcome = await execution.run(run);
    if (currentRun === run) currentRun = null;
    return outcome;
  }

  return {
    sendPrompt,
    rewritePrompt,
    stopRun: () => currentRun?.stop(),
    flushRunDeltas: () => currentRun?.flushDeltas(),
  };
}
