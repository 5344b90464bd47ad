import { isBlocked } from "@/application/busy-flags";
import { BUSY, type Outcome } from "@/application/outcome";
import {
  type PromptAttachment,
  validatePromptAttachments,
} from "@/domain/conversation/attachments";
import { QuillmereError } from "@/domain/core/app-error";
import type { AgentExecutionCoordinator } from "./execution/coordinator";
import { planRun, type RunInput, type RunOptions, readyModel } from "./plan";
import { assertRewriteReviews, assertRewriteTarget, type RewriteRequest } from "./rewrite-checks";
import { showStoredFacts } from "./stored-facts";
import { WorkspaceRun, type WorkspaceRunOptions } from "./workspace-run";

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

interface GenerationActionsOptions extends WorkspaceRunOptions {
  readonly execution: AgentExecutionCoordinator;
  createId(): string;
}

export function createGenerationActions(
  collaborators: GenerationActionsOptions,
): GenerationActions & {
  /** Puts the text that is waiting for its batch into the conversation. */
  flushRunDeltas(): void;
} {
  const { store, gate, conversations, service, loader, decisions } = collaborators;
  const { execution, createId, now } = collaborators;
  const { get, set } = store;
  let currentRun: WorkspaceRun | null = null;

  async function sendPrompt(
    text: string,
    options: RunOptions = {},
    given: readonly PromptAttachment[] = [],
  ): Promise<Outcome> {
    try {
      const prompt = text.trim();
      const attachments = validatePromptAttachments(given);
      if (prompt === "" && attachments.length === 0) return BUSY;
      if (decisions.needsRecovery && !isBlocked(get(), "prompt")) await decisions.retryRecovery();
      if (isBlocked(get(), "prompt")) return BUSY;
      const model = readyModel(get());
      const earlierMessages = get().conversation.messages;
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
    const edited = get().conversation.messages.find(({ id }) => id === request.messageId);
    const attachments = edited?.attachments ?? [];
    if (isBlocked(get(), "rewrite") || (prompt === "" && attachments.length === 0)) return BUSY;
    try {
      const model = readyModel(get());
      assertRewriteTarget(get(), request);
      gate.beginRewrite();
      await loadWhatWaitsForReview();
      const earlierMessages = assertRewriteTarget(get(), request);
      assertRewriteReviews(get());
      const input = { prompt, attachments, options, model, earlierMessages };
      return await start(input, request.messageId);
    } catch (failure) {
      gate.endRewrite();
      return gate.report(failure);
    }
  }

  /** The storage refuses a rewrite unless its messages are exactly those that are shown. */
  async function loadWhatWaitsForReview(): Promise<void> {
    await conversations.flushConversation();
    await showStoredFacts(store, service.documents, now());
    const loaded = await loader.loadConversationState();
    if (loaded.status !== "failed") return;
    throw new QuillmereError(loaded.error.code, loaded.error.message);
  }

  async function start(input: RunInput, rewrittenMessageId: string | null): Promise<Outcome> {
    const ids = { runId: createId(), promptId: createId(), createdAt: now() };
    const plan = planRun(get(), input, ids);
    const run = new WorkspaceRun(plan, rewrittenMessageId, collaborators);
    currentRun = run;
    gate.beginRun(run.runId);
    // A rewrite shows its conversation only once the old one is safe on disk.
    set({
      ...plan.runState,
      ...(rewrittenMessageId === null && { conversation: plan.conversation }),
    });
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
