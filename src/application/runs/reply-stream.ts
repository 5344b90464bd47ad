/*
 * Turns the event stream of an agent run into a saved reply. read checks each event and pushes it
 * to the batcher, whose callback is apply; apply projects it onto the conversation, schedules
 * saves and queues staged proposals. accepts, apply and fail share hasEnded, so a reply closed by
 * a terminal event or a failure is not closed again. read waits for the proposal queue last, and
 * stop only withdraws approval, leaving the stream to end by itself.
 */
import type { ProposalDecisions } from "@/application/proposals/decisions";
import type { AgentStateLoader } from "@/application/proposals/loader";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { QuillmereService } from "@/application/service";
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
import { type AgentProposal, proposalMatchesReservation } from "@/domain/proposals/proposal";
import { noticeOfCompaction } from "./attachment-notice";
import { createAgentDeltaBatcher } from "./delta-batcher";
import type { RunPlan } from "./plan";

export interface ReplyStreamOptions {
  readonly store: StoreAccess;
  readonly conversations: ConversationPersistence;
  readonly service: Pick<QuillmereService, "agent">;
  readonly loader: AgentStateLoader;
  readonly decisions: ProposalDecisions;
  now(): string;
}

type ProposalStaged = Extract<WritingAgentEvent, { readonly type: "proposal-staged" }>;

const ENDED_EARLY: AppError = { code: "protocol", message: "生成任务提前结束，没有收到完成状态。" };

/** Reads the events of one run into its reply, and gives the reply exactly one end. */
export class ReplyStream {
  private readonly batcher = createAgentDeltaBatcher((event) => this.apply(event));
  private readonly proposals: ReturnType<typeof createRunProposalQueue>;
  /**
   * Starts below zero so that an event with sequence 0 is accepted.
   */
  private lastSequence = -1;
  private hasEnded = false;

  constructor(
    private readonly plan: RunPlan,
    private readonly options: ReplyStreamOptions,
  ) {
    this.proposals = createRunProposalQueue(plan, options);
  }

  /** Ends when the proposals are loaded too. Never fails: a failure becomes the reply's error. */
  async read(): Promise<void> {
    const { store, service, conversations } = this.options;
    try {
      for await (const event of service.agent.run(this.plan.request)) {
        if (!this.accepts(event)) continue;
        this.lastSequence = event.sequence;
        this.batcher.push(event);
        // The loop reads no further event until the save below has settled, and a save that
        // rejects ends the reply through the catch.
        if (event.type === "context-compaction") {
          store.set(noticeOfCompaction(event, this.plan.request));
          // A summary costs a request to the model, so it must survive a kill.
          await conversations.flushConversation();
        }
      }
      // Reached after a normal end too. fail first flushes the batcher, and returns without
      // touching the reply if it has its end by then.
      this.fail(ENDED_EARLY);
    } catch (failure) {
      // Cancelled before fail, whose flush may still enqueue proposals; those are then loaded but
      // not approved.
      this.proposals.cancel();
      this.fail(toAppError(failure));
    } finally {
      this.batcher.dispose();
    }
    await this.proposals.drain();
  }

  flush(): void {
    this.batcher.flush();
  }

  /** Approves no more proposals. The events go on until the agent has stopped. */
  stop(): void {
    // The flush may enqueue more proposals. Their take runs later, in a promise callback, and
    // finds approves already false.
    this.flush();
    this.proposals.cancel();
  }

  /**
   * The shape is checked before the fields are compared. Sequences must rise but may have gaps:
   * after 7, another 7 or a 5 is dropped and a 9 passes. If the request has no workspace, project
   * and type are not compared.
   */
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
    const { store, conversations, now } = this.options;
    const state = store.get();
    const { conversation, conversationChanged, questionEvent, terminal, error } =
      projectWritingAgentEvent(state.conversation, this.plan.replyId, event, now());
    this.hasEnded = terminal;
    // error and questionEvent add their keys only when present, so an ordinary event leaves an
    // earlier lastError in place.
    store.set({
      conversation,
      liveAgentEvents: appendLiveWritingAgentEvent(state.liveAgentEvents, event),
      ...(error && { lastError: error }),
      ...(questionEvent && {
        agentQuestionState: pauseForAgentQuestion(state.agentQuestionState, questionEvent.question),
      }),
    });
    if (conversationChanged) conversations.scheduleConversation();
    if (event.type === "proposal-staged") this.proposals.enqueue(event);
    // The end of the run is saved at once instead of waiting for the schedule. After any status
    // but completed, proposals still in the queue are loaded without approval.
    if (event.type !== "run-end") return;
    if (event.status !== "completed") this.proposals.cancel();
    conversations.flushConversation().catch(() => {}); // its save state shows the failure
  }

  private fail(error: AppError): void {
    this.batcher.flush();
    if (this.hasEnded) return;
    this.hasEnded = true;
    const { store, now } = this.options;
    // The store is read after the flush, so the reply that gets its end here includes the events
    // that were still batched.
    const conversation = replaceMessage(
      store.get().conversation,
      this.plan.replyId,
      (reply) => endedReply(reply, "error", error),
      now(),
    );
    store.set({ conversation, lastError: error });
  }
}

/** Loads the proposals of one run in the order of their staging, and approves those that it may. */
export function createRunProposalQueue(
  { request }: RunPlan,
  { store, loader, decisions }: ReplyStreamOptions,
) {
  const taken = new Set<string>();
  // A request without run settings approves nothing by itself.
  let approves = request.runSettings?.approvalMode === "auto";
  let tail = Promise.resolve();

  async function take(event: ProposalStaged): Promise<void> {
    const { runId, projectId, proposalId, proposalRevision } = event;
    if (projectId === null) return;
    const loaded = await loader.loadProposal(projectId, proposalId);
    const proposal = store.get().agentProposalState.proposalsById[proposalId];
    if (loaded.status !== "done" || !approves || !proposal) return;
    const reservation = { proposalId, proposalRevision };
    // For a run r1 the proposal must belong to the message r1:assistant. Another run, project or
    // message, or a reservation that does not match, leaves it unapproved.
    const isAsStaged =
      proposal.runId === runId &&
      proposal.projectId === projectId &&
      proposal.assistantMessageId === `${runId}:assistant` &&
      proposalMatchesReservation(proposal, reservation);
    if (isAsStaged && agentProposalAllowsAutoApproval(proposal)) {
      await decisions.approveAutomatically(reservation);
    }
  }

  return {
    enqueue(event: ProposalStaged): void {
      if (taken.has(event.proposalId)) return;
      taken.add(event.proposalId);
      // A take that rejected would make the chain skip the ones after it, and drain would reject
      // too.
      tail = tail.then(() => take(event)); // both of its steps return their failures
    },
    /** From now on proposals are only loaded. */
    cancel(): void {
      approves = false;
    },
    drain: () => tail,
  };
}

function agentProposalAllowsAutoApproval(proposal: AgentProposal): boolean {
  const { approvalMode, status, impactPreview } = proposal;
  const needsAuthor = impactPreview.destructive || impactPreview.requiresManualApproval;
  return approvalMode === "auto" && status === "pending" && !needsAuthor;
}
