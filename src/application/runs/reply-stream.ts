import type { WritingAgentServiceV1 } from "@/agent/writing/service";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { StoreAccess } from "@/application/state";
import { pauseForAgentQuestion } from "@/domain/agent/questions/state";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import {
  endedReply,
  isWritingAgentEvent,
  projectWritingAgentEvent,
  replaceMessage,
} from "@/domain/conversation/replies/events";
import { appendLiveWritingAgentEvent } from "@/domain/conversation/replies/process-events";
import { type AppError, toAppError } from "@/domain/core/app-error";
import { createAgentDeltaBatcher } from "./delta-batcher";
import type { RunPlan } from "./plan";
import type { RunProposalQueue } from "./proposal-queue";

export interface ReplyStreamOptions {
  readonly store: StoreAccess;
  readonly conversations: ConversationPersistence;
  readonly agent: Pick<WritingAgentServiceV1, "run">;
  readonly proposals: RunProposalQueue;
  now(): string;
}

const ENDED_EARLY: AppError = { code: "protocol", message: "生成任务提前结束，没有收到完成状态。" };

/** Reads the events of one run into its reply, and gives the reply exactly one end. */
export class ReplyStream {
  private readonly batcher = createAgentDeltaBatcher((event) => this.apply(event));
  private lastSequence = -1;
  private hasEnded = false;

  constructor(
    private readonly plan: RunPlan,
    private readonly options: ReplyStreamOptions,
  ) {}

  /** Never fails: a failure becomes the reply's error. */
  async read(): Promise<void> {
    const { agent, conversations, proposals } = this.options;
    try {
      for await (const event of agent.run(this.plan.request)) {
        if (!this.accepts(event)) continue;
        this.lastSequence = event.sequence;
        this.batcher.push(event);
        // A summary costs a request to the model, so it must survive a kill.
        if (event.type === "context-compaction") await conversations.flushConversation();
      }
      this.fail(ENDED_EARLY);
    } catch (failure) {
      proposals.cancel();
      this.fail(toAppError(failure));
    } finally {
      this.batcher.dispose();
    }
  }

  flush(): void {
    this.batcher.flush();
  }

  private accepts(event: WritingAgentEvent): boolean {
    const { runId, workspace } = this.plan.request;
    return (
      !this.hasEnded &&
      // One malformed event in a message would make the whole conversation unsavable.
      isWritingAgentEvent(event) &&
      event.runId === runId &&
      event.sequence > this.lastSequence &&
      (!workspace ||
        (event.projectId === workspace.projectId &&
          event.workspaceType === workspace.workspaceType))
    );
  }

  private apply(event: WritingAgentEvent): void {
    const { store, conversations, proposals, now } = this.options;
    const state = store.get();
    const { conversation, conversationChanged, questionEvent, terminal, error } =
      projectWritingAgentEvent(state.conversation, this.plan.replyId, event, now());
    this.hasEnded = terminal;
    store.set({
      conversation,
      liveAgentEvents: appendLiveWritingAgentEvent(state.liveAgentEvents, event),
      ...(error && { lastError: error }),
      ...(questionEvent && {
        agentQuestionState: pauseForAgentQuestion(state.agentQuestionState, questionEvent.question),
      }),
    });
    if (conversationChanged)
      conversations.scheduleConversation(conversations.captureConversation());
    if (event.type === "proposal-staged") proposals.enqueue(event);
    if (event.type !== "run-end") return;
    if (event.status !== "completed") proposals.cancel();
    conversations.flushConversation().catch(() => {}); // its save state shows the failure
  }

  private fail(error: AppError): void {
    this.batcher.flush();
    if (this.hasEnded) return;
    this.hasEnded = true;
    const { store, now } = this.options;
    const conversation = replaceMessage(
      store.get().conversation,
      this.plan.replyId,
      (reply) => endedReply(reply, "error", error),
      now(),
    );
    store.set({ conversation, lastError: error });
  }
}
