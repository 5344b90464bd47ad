import { isBlocked, isOpenDocumentStale, isProposalBusy } from "@/application/busy-flags";
import type { WorkspaceGate } from "@/application/gate";
import { BUSY, DONE, failed, type Outcome } from "@/application/outcome";
import type { AppState, StoreAccess } from "@/application/state";
import type { AgentStatePort } from "@/domain/agent/state-port";
import { type AppError, QuillmereError, toAppError } from "@/domain/core/app-error";
import { mergeChange } from "@/domain/core/text/merge/change";
import { needsConfirmation } from "@/domain/core/text/merge/collision";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import { type DocumentEffect, proposalEffectOn } from "@/domain/proposals/documents";
import type { AgentProposal, AgentProposalReservation } from "@/domain/proposals/proposal";
import {
  type ReservationRefusal,
  releaseAgentProposalReservation,
  reserveAgentProposal,
  reserveAgentProposalDiscard,
  reserveAgentProposalRejection,
  reserveAgentProposalRetry,
  upsertAgentProposals,
} from "@/domain/proposals/state";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { AgentStateLoader } from "./loader";

export type AgentProposalDecision = keyof typeof DECISIONS;

const DECISIONS = {
  approve: { reserve: reserveAgentProposal, method: "approveProposal" },
  reject: { reserve: reserveAgentProposalRejection, method: "rejectProposal" },
  retry: { reserve: reserveAgentProposalRetry, method: "retryProposal" },
  discard: { reserve: reserveAgentProposalDiscard, method: "discardProposal" },
} as const;

interface DecisionRequest {
  readonly decision: AgentProposalDecision;
  readonly reservation: AgentProposalReservation;
  readonly decidedBy: "author" | "run";
}

interface ProposalDecisionsOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly loader: AgentStateLoader;
  readonly agentState: AgentStatePort;
}

const NOT_ALLOWED: AppError = { code: "protocol", message: "此提案当前不能执行该操作。" };
const RESERVATION_ERRORS: Readonly<Record<ReservationRefusal, AppError>> = {
  "revision-mismatch": { code: "busy", message: "提案已经更新，请重新检查后再操作。" },
  "already-reserved": { code: "busy", message: "此提案正在处理中。" },
  missing: NOT_ALLOWED,
  "status-not-reservable": NOT_ALLOWED,
};
const DISCARD_DURING_RUN: AppError = { code: "busy", message: "请等待当前生成结束后再撤销修改。" };
const REFRESH_FAILED: AppError = {
  code: "storage",
  message: "提案已保存，但工作区刷新失败，请重新打开作品查看最新内容。",
};

/**
 * Carries out every decision on a proposal, the author's and a run's, one at a time.
 *
 * A reload takes a streaming reply for an interrupted one. So during a run only the open document is
 * refreshed, and the reload waits in the same queue.
 */
export class ProposalDecisions {
  private readonly queue = new ProjectOperationQueue();
  private dueReload: { readonly of: AgentProposal; readonly recovers: boolean } | null = null;
  /** The run that has saved its reply, so that reloads need not wait for it any more. */
  private finishedRunId: string | null = null;

  constructor(private readonly options: ProposalDecisionsOptions) {}

  decide(decision: AgentProposalDecision, reservation: AgentProposalReservation): Promise<Outcome> {
    return this.request({ decision, reservation, decidedBy: "author" });
  }

  /** Waits while the gate is held, where the author's decision is refused: nobody would repeat it. */
  approveAutomatically(reservation: AgentProposalReservation): Promise<Outcome> {
    return this.request({ decision: "approve", reservation, decidedBy: "run" });
  }

  /** Shows what was applied during a run, whichever run had proposed it. */
  refreshWorkspaceAfterAgentRun(runId: string): Promise<void> {
    return this.enqueue(() => {
      this.finishedRunId = runId;
      return this.reloadIfDue();
    });
  }

  /** Whether a decision broke off, and may have left its work locked. */
  get needsRecovery(): boolean {
    return this.dueReload?.recovers === true;
  }

  retryRecovery(): Promise<void> {
    return this.enqueue(() => this.options.gate.whileApplyingProposal(() => this.reloadIfDue()));
  }

  private async request(request: DecisionRequest): Promise<Outcome> {
    const { store, gate } = this.options;
    const { proposalId } = request.reservation;
    if (isProposalBusy(store.get(), proposalId)) return BUSY;
    return gate.whileReviewing("agentProposalActionIds", proposalId, () =>
      this.enqueue(() => this.carryOut(request)),
    );
  }

  private enqueue<T>(task: () => Promise<T>): Promise<T> {
    return this.queue.enqueue("decisions", task);
  }

  private async carryOut(request: DecisionRequest): Promise<Outcome> {
    const { decision, reservation, decidedBy } = request;
    const { store, gate } = this.options;
    const activity = decision === "reject" ? "proposal-rejection" : "proposal-write";
    while (isBlocked(store.get(), activity)) {
      if (decidedBy === "author") return BUSY;
      await gate.whenFree(activity);
    }
    const { activeRunId, agentProposalState } = store.get();
    if (decision === "discard" && activeRunId !== null) return gate.refuse(DISCARD_DURING_RUN);
    const reserved = DECISIONS[decision].reserve(agentProposalState, reservation);
    if (!reserved.ok) return gate.refuse(RESERVATION_ERRORS[reserved.reason]);

    store.set({ agentProposalState: reserved.state, lastError: null });
    if (decision === "reject") return this.attempt(request, reserved.proposal);
    return gate.whileApplyingProposal(() => this.write(request, reserved.proposal));
  }

  private async write(request: DecisionRequest, proposal: AgentProposal): Promise<Outcome> {
    const { store, gate } = this.options;
    const effect = effectOnOpenDocument(proposal, store.get());
    const outcome = await this.attempt(request, proposal, async () => {
      // A run's conversation changes all the time, and is saved on its own schedule.
      await (store.get().activeRunId === null ? gate.flush() : gate.flushDocument());
      if (effect.kind !== "none") await this.protectOpenDocument(request.decision, effect);
    });

    // A write that broke off halfway has locked the work, and only a full reload finishes it.
    const recovers = outcome.status !== "done" && this.mayBeHalfWritten(request, proposal);
    if (effect.kind !== "none" && !recovers) {
      const { projectId, workspaceType, kind } = proposal;
      const refresh =
        kind === "continuity-commit" // whether the document is read-only stands in the index
          ? gate.reload.refreshWork(projectId, workspaceType)
          : gate.reload.refreshOpenDocument();
      await refresh.catch(() => {}); // it is gone: the reload opens another
    }
    if (outcome.status === "done" || recovers || isOpenDocumentStale(store.get())) {
      this.dueReload = { of: proposal, recovers: recovers || Boolean(this.dueReload?.recovers) };
    }
    await this.reloadIfDue();
    return outcome;
  }

  /**
   * What is typed from here on waits until the reload carries it over to the changed text. When the
   * author has changed the same lines, the storage sees the saved text, answers with a conflict and
   * writes nothing: saving goes on.
   */
  private async protectOpenDocument(
    decision: AgentProposalDecision,
    effect: DocumentEffect,
  ): Promise<void> {
    const { store, gate } = this.options;
    const isWaiting = () => store.get().saveState !== "saved" && !isOpenDocumentStale(store.get());
    while (isWaiting()) await gate.flushDocument();
    const willConflict =
      decision !== "discard" && effect.kind === "write" && this.willAsk(decision, effect.write);
    if (!willConflict) gate.markOpenDocumentStale(effect.kind === "structure");
  }

  /** As the storage will see it, which has the saved text. */
  private willAsk(
    decision: AgentProposalDecision,
    { beforeContent, finalContent }: AgentProposalDocumentWrite,
  ): boolean {
    const { document } = this.options.store.get();
    const merged = mergeChange(beforeContent ?? "", finalContent, document);
    return needsConfirmation(merged, decision === "retry");
  }

  private async attempt(
    { decision, reservation, decidedBy }: DecisionRequest,
    proposal: AgentProposal,
    prepare?: () => Promise<void>,
  ): Promise<Outcome> {
    const { store, gate, loader, agentState } = this.options;
    const released = () =>
      releaseAgentProposalReservation(store.get().agentProposalState, reservation);
    try {
      await prepare?.();
      const decided = await agentState[DECISIONS[decision].method](reservation);
      if (decided.id !== proposal.id || decided.projectId !== proposal.projectId) {
        throw new QuillmereError("protocol", "提案审批返回了不匹配的目标。");
      }
      store.set({ agentProposalState: upsertAgentProposals(released(), [decided]) });
      return DONE;
    } catch (failure) {
      store.set({ agentProposalState: released() });
      await loader.loadProposal(proposal.projectId, proposal.id);
      const stored = this.loaded(proposal);
      const error = decisionError(failure, proposal, stored);
      // The run may replace its own proposal while this one waits; the author need not hear of it.
      const wasSuperseded = decidedBy === "run" && stored?.status === "rejected";
      return wasSuperseded ? failed(error) : gate.refuse(error);
    }
  }

  private mayBeHalfWritten({ decision }: DecisionRequest, proposal: AgentProposal): boolean {
    const { referenceLoadsById } = this.options.store.get().agentProposalState;
    const isUnknown = referenceLoadsById[proposal.id] === "error";
    return decision === "discard" || isUnknown || this.loaded(proposal)?.status === "accepting";
  }

  private loaded({ id }: AgentProposal): AgentProposal | undefined {
    return this.options.store.get().agentProposalState.proposalsById[id];
  }

  private async reloadIfDue(): Promise<void> {
    const { store, gate } = this.options;
    const { activeRunId } = store.get();
    if (!this.dueReload || (activeRunId !== null && activeRunId !== this.finishedRunId)) return;
    const { of: proposal, recovers } = this.dueReload;
    this.dueReload = null;
    try {
      if (!recovers)
        return await gate.reload.refreshWork(proposal.projectId, proposal.workspaceType);
      await this.recover(proposal);
    } catch (failure) {
      store.set({ lastError: recovers ? toAppError(failure) : REFRESH_FAILED });
      // The editor would show a text that is gone, and take no input: offer a reload in its place.
      if (isOpenDocumentStale(store.get())) gate.enterErrorPhase();
    }
  }

  /** Stays due until it has worked: on a full disk it fails as the decision did. */
  private async recover(proposal: AgentProposal): Promise<void> {
    const { gate, loader } = this.options;
    this.dueReload = { of: proposal, recovers: true };
    await gate.reload.refreshWorkspace();
    if ((await loader.loadConversationState()).status === "failed") return;
    if (this.loaded(proposal)?.status !== "accepting") this.dueReload = null;
    // The locked work has refused what was typed and said, and may still do so.
    await gate.flush().catch((failure) => gate.report(failure));
  }
}

function effectOnOpenDocument(proposal: AgentProposal, state: AppState): DocumentEffect {
  return state.activeDocument ? proposalEffectOn(proposal, state.activeDocument) : { kind: "none" };
}

/** A failure without a text for the author is explained by what it left on the proposal. */
function decisionError(failure: unknown, before: AgentProposal, after = before): AppError {
  const error = toAppError(failure);
  const explanation = after.revision > before.revision ? after.statusMessage : null;
  return error.code === "unknown" && explanation
    ? { code: "storage", message: explanation }
    : error;
}
