/*
 * Carries out what the author decides about proposals and questions, and loads both for display. A
 * decision looks up its record by id across the works; for a proposal the revision must match too.
 * An approval first stores the proposal as accepting, then commits a transaction, and turns a
 * failure into the status and message that the card will show. Two collections in memory, of
 * running approvals and of failures not yet stored, tell a later load which accepting records are
 * leftovers. A load stores pending failures before it reads, and settles leftovers after.
 */
import type { AgentQuestion, AgentQuestionAnswer } from "@/domain/agent/questions/questions";
import type {
  AgentStatePort,
  AgentWorkspaceScope,
  AgentWorkspaceState,
  QuestionCancelReason,
} from "@/domain/agent/state-port";
import { QuillmereError } from "@/domain/core/app-error";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { changesNothing } from "@/domain/proposals/applying/changes-nothing";
import { earlierChange } from "@/domain/proposals/applying/earlier-change";
import {
  creationsOf,
  missingCreation,
  strandedProposal,
} from "@/domain/proposals/applying/missing-creation";
import type { WorkCandidate } from "@/domain/proposals/candidate";
import { ProposalTargetChangedError } from "@/domain/proposals/planning/merge/snapshot-changes";
import {
  type AgentProposal,
  type AgentProposalReservation,
  isActiveProposalStatus,
} from "@/domain/proposals/proposal";
import type { ProjectIdentity } from "@/storage/workspace/ports";
import type { AgentWorks } from "./context/works";
import {
  AgentProposalRevisionConflictError,
  AgentProposalTransactionBusyError,
  AgentProposalTransactionConflictError,
  creationGone,
  ProposalCreationWaitsError,
  ProposalEarlierWaitsError,
  ProposalNeededError,
  ProposalOutdatedError,
} from "./errors";
import type { AgentStorageFacade } from "./facade";
import { type AgentProposalSummary, agentProposalSummary } from "./records/inventory";
import type { ProposalDecision } from "./records/proposal-repository";
import { buildApplyIntent } from "./transactions/apply-intent";
import type { IntentBuilderOptions } from "./transactions/intent-files";
import { buildUndoIntent } from "./transactions/undo-intent";

/**
 * The clock and the stores for books and novels that the adapter uses come from the inherited
 * options, which are also handed on to the builders of apply and undo intents.
 */
export interface AgentStateOptions extends IntentBuilderOptions {
  readonly storage: AgentStorageFacade;
  readonly works: Pick<AgentWorks, "reviewableProposals">;
  /**
   * Null means that no work is open; a search then goes straight to the list of works.
   */
  openDocument(): Promise<WorkspaceDocumentSelection | null>;
  listProjects(): Promise<readonly ProjectIdentity[]>;
  loadProject(projectId: string): Promise<ProjectIdentity>;
}

/**
 * The status is error because a retry accepts that, while an approval would refuse it.
 */
const CUT_OFF: ProposalDecision = {
  status: "error",
  statusMessage: "批准事务尚未落盘时应用中断，可重新审阅后重试。",
};

interface FailedApproval {
  /**
   * The record as it should stand on disk. Its revision decides whether the decision may still be
   * stored.
   */
  readonly accepting: AgentProposal;
  readonly decision: ProposalDecision;
}

/** The author's decisions on proposals and questions, each found by its id among all works. */
export class AgentStatePortAdapter implements AgentStatePort {
  private readonly storage: AgentStorageFacade;
  /**
   * By proposal, the failed approvals that may still be "accepting" on disk, which can be neither
   * retried nor rejected: their failure could not be stored yet.
   */
  private readonly unrecordedFailures = new Map<string, FailedApproval>();
  /** The proposals that are being approved now. Any other that is "accepting" was left so by a kill. */
  private readonly approving = new Set<string>();

  constructor(private readonly options: AgentStateOptions) {
    this.storage = options.storage;
  }

  async loadWorkspaceState(
    projectId: string,
    scope?: AgentWorkspaceScope,
  ): Promise<AgentWorkspaceState> {
    const project = await this.options.loadProject(projectId);
    // Runs before the proposals are read, so that a failure which can be stored by now shows in
    // this very load instead of the next.
    await this.recordFailures();
    const settled = new Set(scope?.settledQuestionIds);
    // True without a scope as well, since undefined is not zero. A scope that names no replies
    // gets no questions, because the filter below then refuses every id.
    const mayAsk = scope?.assistantMessageIds.length !== 0;
    // If the questions can't be listed, the whole load fails here and the settling below isn't
    // reached. That matters for a locked work, where an accepting proposal may have an intent on
    // disk and must not be reset.
    const [stored, questions] = await Promise.all([
      this.storedProposals(project, scope),
      // Fails for a locked work, in any case.
      this.storage.questions.list(
        project.workspaceType,
        projectId,
        (id) => mayAsk && !settled.has(id),
      ),
    ]);
    return { projectId, questions, ...(await this.settleCutOffApprovals(stored)) };
  }

  async countReviewable(projectId: string, sessionId: string): Promise<number> {
    const { workspaceType } = await this.options.loadProject(projectId);
    return (await this.options.works.reviewableProposals(projectId, workspaceType, sessionId))
      .length;
  }

  async approveProposal(reservation: AgentProposalReservation): Promise<AgentProposal> {
    const proposal = await this.findProposal(reservation);
    if (proposal.status !== "pending") throw new Error("只有 pending 提案可以批准。");
    // Unconfirmed: the author has agreed to the proposal as first staged, not to replacing
    // anything newer.
    return this.accept(proposal, false);
  }

  async retryProposal(reservation: AgentProposalReservation): Promise<AgentProposal> {
    const proposal = await this.findProposal(reservation);
    if (proposal.status !== "conflict" && proposal.status !== "error") {
      throw new Error("只有 conflict 或 error 提案可以重试。");
    }
    // Confirmed: the card has shown the difference by now, so the author's consent covers the text
    // recorded in it. Text typed after that is still protected, because the recorded content no
    // longer matches.
    return this.accept(proposal, true);
  }

  async rejectProposal(reservation: AgentProposalReservation): Promise<AgentProposal> {
    const proposal = await this.findProposal(reservation);
    if (!isActiveProposalStatus(proposal.status)) throw new Error("终态提案不能再次拒绝。");
    // Has to come before the update, as a rejected proposal is settled and can't be taken up
    // again.
    await this.assertNotNeeded(proposal);
    return this.storage.proposals.update(proposal, {
      status: "rejected",
      statusMessage: "用户拒绝了该提案。",
      decidedAt: this.options.now(),
    });
  }

  async discardProposal(reservation: AgentProposalReservation): Promise<AgentProposal> {
    // The status isn't checked here. Whether there is anything to undo is left to the builder of
    // the undo intent, which refuses when no undo record is available.
    const applied = await this.findProposal(reservation);
    const { workspaceType, projectId } = applied;
    // Other proposals can depend on this one only through something it created, so the waiting
    // ones are loaded just for that case.
    const waiting =
      creationsOf(applied).length > 0
        ? await this.options.works.reviewableProposals(projectId, workspaceType)
        : [];
    // The intent is built inside the transaction's callback, and the proposal returned is the one
    // that the commit produced, not the record looked up above.
    const { proposal } = await this.storage.transactions.commitPrepared(projectId, () =>
      buildUndoIntent(this.options, applied, waiting),
    );
    // Brings the index up to date, which a sync trusts: nothing else changes a settled proposal.
    await this.storage.proposals
      .select(workspaceType, projectId, ({ id }) => id === proposal.id)
      .catch(() => {}); // until its chat changes, other devices go on showing it as applied
    return proposal;
  }

  stageQuestion(question: AgentQuestion): Promise<AgentQuestion> {
    return this.storage.questions.stage(question);
  }

  async answerQuestion(answer: AgentQuestionAnswer): Promise<AgentQuestion> {
    const { workspaceType, projectId } = await this.findQuestion(answer.questionSetId);
    return this.storage.questions.answer(workspaceType, projectId, answer);
  }

  async cancelQuestion(questionId: string, reason: QuestionCancelReason): Promise<AgentQuestion> {
    const { workspaceType, projectId } = await this.findQuestion(questionId);
    return this.storage.questions.cancel(workspaceType, projectId, questionId, reason);
  }

  /**
   * Picks the cheapest way to the wanted records. Without a scope all proposals are reconciled;
   * with ids alone they are fetched directly; with replies a selection has to find out which
   * proposals belong to them.
   */
  private async storedProposals(
    { id: projectId, workspaceType }: ProjectIdentity,
    scope?: AgentWorkspaceScope,
  ): Promise<readonly AgentProposal[]> {
    if (!scope) {
      return (await this.storage.reconcileProposals(workspaceType, projectId)).proposals;
    }
    const { proposals } = this.storage;
    if (scope.assistantMessageIds.length === 0) {
      return proposals.find(workspaceType, projectId, scope.proposalIds);
    }
    const proposalIds = new Set(scope.proposalIds);
    const messageIds = new Set(scope.assistantMessageIds);
    // Works on the two fields that a summary and a full record have in common, so the same test
    // serves for both steps below.
    const isWanted = ({
      id,
      assistantMessageId,
    }: Pick<AgentProposal, "id" | "assistantMessageId">) =>
      proposalIds.has(id) || messageIds.has(assistantMessageId);
    const selected = await proposals.select(workspaceType, projectId, isWanted);
    // The selection may return more than was asked for, such as waiting proposals whose reply
    // isn't known until they are opened. Asking for reply_18 may thus open proposal_27 too, which
    // is dropped here.
    return selected.proposals.filter(isWanted);
  }

  /** Their intent was never stored, so nothing has changed. A later load repeats what fails here. */
  private async settleCutOffApprovals(
    stored: readonly AgentProposal[],
  ): Promise<Pick<AgentWorkspaceState, "proposals" | "warnings">> {
    // All three conditions are needed. A running approval will settle itself, and a failure kept
    // in memory has a more exact message, which the general one would replace.
    const isCutOff = ({ id, status }: AgentProposal) =>
      status === "accepting" && !this.approving.has(id) && !this.unrecordedFailures.has(id);
    const warnings: string[] = [];
    const proposals: AgentProposal[] = [];
    for (const proposal of stored) {
      // A failed update hands back the same object that went in, so one record that can't be
      // written doesn't fail the load.
      const settled = isCutOff(proposal)
        ? await this.storage.proposals.update(proposal, CUT_OFF).catch(() => proposal)
        : proposal;
      proposals.push(settled);
      // Compares by identity: the same object means that nothing was settled, and so there is
      // nothing to warn about.
      if (settled === proposal) continue;
      const { projectId, id } = proposal;
      warnings.push(`作品 ${projectId} 的提案 ${id} 在批准前中断，已恢复为可重试状态。`);
    }
    return { proposals, warnings };
  }

  /** A text that was written for a new chapter could never be saved without it. */
  private async assertNotNeeded(rejected: AgentProposal): Promise<void> {
    // A proposal that creates nothing can't leave another without its target, so the common case
    // reads no further files.
    if (creationsOf(rejected).length === 0) return;
    const { workspaceType, projectId, runId, id } = rejected;
    const { proposals } = await this.storage.proposals.select(workspaceType, projectId);
    // Considers other proposals of the same run, as those may build on what this one would have
    // created.
    const others = proposals.filter((one) => one.runId === runId && one.id !== id);
    if (others.length === 0) return;
    const work = await this.storedWork(rejected);
    const stranded = strandedProposal(rejected, work, others);
    if (stranded) throw new ProposalNeededError(stranded);
  }

  private storedWork({
    workspaceType,
    projectId,
  }: AgentProposal): Promise<WorkCandidate["stored"]> {
    const { books, novels } = this.options;
    // Reads within the project's exclusive section, so that the work isn't read in the middle of
    // another task that runs there.
    return this.storage.locks.runExclusive(projectId, async () =>
      workspaceType === "long"
        ? (await novels.load(projectId)).index
        : books.loadManifest(workspaceType, projectId),
    );
  }

  private async accept(current: AgentProposal, confirmed: boolean): Promise<AgentProposal> {
    // Entered before the record is marked on disk. The other way round, a load in between would
    // take the proposal for a leftover and reset it.
    this.approving.add(current.id);
    try {
      return await this.commit(current, confirmed);
    } finally {
      this.approving.delete(current.id);
    }
  }

  private async commit(current: AgentProposal, confirmed: boolean): Promise<AgentProposal> {
    const { transactions, locks } = this.storage;
    // Stands outside the try block because marking records its own failures; caught below, they
    // would be recorded a second time against a record that was never returned.
    const accepting = await this.markAccepting(current);
    try {
      const later = await this.laterOfRun(accepting);
      const { proposal } = await transactions.commitPrepared(accepting.projectId, () =>
        buildApplyIntent(this.options, accepting, { confirmed, later }),
      );
      return proposal;
    } catch (cause) {
      // In a locked work the intent may be on disk: the recovery decides what became of the proposal.
      if (locks.isLocked(accepting.projectId)) throw cause;
      // The explained failure is both stored and thrown, so the card and the caller give the same
      // reason. Storing comes first, so the card is usually up to date when the caller learns of
      // it.
      const failure = await this.explained(cause, accepting);
      await this.recordFailure(accepting, failure);
      throw failure;
    }
  }

  /** What the run has proposed later, and is written already; the last written first. */
  private async laterOfRun(proposal: AgentProposal): Promise<readonly AgentProposal[]> {
    const { workspaceType, projectId, runId, createdAt } = proposal;
    // Creation times are compared as strings, which follows time as long as they share one ISO
    // format.
    const isLater = (one: AgentProposalSummary) =>
      one.runId === runId && one.status === "applied" && one.createdAt > createdAt;
    const selected = await this.storage.proposals
      .select(workspaceType, projectId, isLater)
      .catch(() => null); // they only matter for the order of what was added
    // Tests the full records again, since the selection may hold more than matches, and leaves out
    // those that were undone. Comparing b with a puts the latest first: one applied on 3 January
    // comes before one applied on 2 January.
    return (selected?.proposals ?? [])
      .filter((one) => isLater(agentProposalSummary(one)) && one.discardedAt === undefined)
      .sort((a, b) => String(b.appliedAt).localeCompare(String(a.appliedAt)));
  }

  /** What is missing may only not be there yet, or never have been. */
  private async explained(failure: unknown, proposal: AgentProposal): Promise<unknown> {
    const isOutdated = failure instanceof ProposalOutdatedError;
    // Other failures, such as a full disk, say nothing about a missing or changed target and pass
    // through as they are.
    if (!isOutdated && !(failure instanceof ProposalTargetChangedError)) return failure;
    const { workspaceType, projectId, runId } = proposal;
    // If the run's proposals can't be read, null leads to the original failure below, so a problem
    // in explaining doesn't hide the real cause.
    const ofRun = await this.storage.proposals
      .select(workspaceType, projectId, (one) => one.runId === runId)
      .catch(() => null);
    if (isOutdated) {
      // The stored work is read only when the run's proposals are there to compare with. Without
      // an earlier change that still waits, the proposal is simply outdated and becomes a
      // conflict.
      const work = ofRun && (await this.storedWork(proposal).catch(() => null));
      const earlier = work && earlierChange(proposal, failure.current, work, ofRun.proposals);
      return earlier ? new ProposalEarlierWaitsError(earlier) : failure;
    }
    const missing = ofRun && missingCreation(proposal, ofRun.proposals);
    if (!missing) return failure;
    const { creation, state } = missing;
    // A creation that still waits sends this proposal back to pending, so it can be approved
    // afterwards. One that is gone can't be waited for, so the card becomes a conflict that names
    // the reason.
    return state === "waiting"
      ? new ProposalCreationWaitsError(creation)
      : new ProposalTargetChangedError(creationGone(creation, state));
  }

  private recordFailure(accepting: AgentProposal, failure: unknown): Promise<void> {
    // Kept in memory first and written second. If the disk refuses, the entry stays for a later
    // load, and a newer failure of the same proposal replaces it.
    this.unrecordedFailures.set(accepting.id, { accepting, decision: failureDecision(failure) });
    return this.recordFailures();
  }

  private async recordFailures(): Promise<void> {
    // Goes over a copy, so entries that are added while an update is awaited are left for the next
    // run.
    for (const [id, { accepting, decision }] of [...this.unrecordedFailures]) {
      // An entry is done with when it was stored, or when the record has moved to another revision
      // and the decision no longer applies. Other errors keep it. None of them is thrown, so a
      // load goes on in spite of them.
      const isOver = await this.storage.proposals.update(accepting, decision).then(
        () => true,
        (failure) => failure instanceof AgentProposalRevisionConflictError,
      );
      if (isOver) this.unrecordedFailures.delete(id);
    }
  }

  private async markAccepting(current: AgentProposal): Promise<AgentProposal> {
    const { proposals } = this.storage;
    const decision = {
      status: "accepting",
      statusMessage: null,
      decidedAt: this.options.now(),
    } as const;
    this.unrecordedFailures.delete(current.id); // an earlier attempt hasn't landed
    try {
      return await proposals.update(current, decision);
    } catch (failure) {
      // Another decision came first and the record belongs to it now, so there is no failure to
      // store for this attempt.
      if (failure instanceof AgentProposalRevisionConflictError) throw failure;
      // A failed write may have landed. If it hasn't, recording its failure is refused.
      const landed = { ...current, ...decision, revision: current.revision + 1 };
      // With current at revision 1, the record sent is at 2. If the write landed, the disk holds 2
      // as well and the failure is stored. If it didn't, the disk still holds 1, the update is
      // refused as a revision conflict, and the entry is dropped.
      await this.recordFailure(landed, failure);
      throw failure;
    }
  }

  /**
   * A record with another revision counts as not found, so an outdated card ends in the refusal
   * below instead of deciding on content its author hasn't seen.
   */
  private async findProposal({ proposalId, proposalRevision }: AgentProposalReservation) {
    const found = await this.search(async ({ id, workspaceType }) => {
      // Every work but one lacks the file.
      const stored = await this.storage.proposals
        .load(workspaceType, id, proposalId)
        .catch(() => null);
      // A record that couldn't be read is null here and gives no match either, just like a missing
      // file.
      return stored?.revision === proposalRevision ? [stored] : [];
    });
    return onlyOne(found, "提案已经更新，请重新检查后再操作。");
  }

  private async findQuestion(questionId: string): Promise<AgentQuestion> {
    // Errors aren't caught here, unlike for proposals: a work whose questions can't be listed ends
    // the search, unless the open work had the question.
    const found = await this.search(({ id, workspaceType }) =>
      this.storage.questions.list(workspaceType, id, (other) => other === questionId),
    );
    return onlyOne(found, "问题不存在或跨作品不唯一。");
  }

  /**
   * Looks in the open work first: listing the works opens every novel's index, and a work that is
   * locked must not keep the author from answering in another.
   */
  private async search<T>(lookIn: (work: ProjectIdentity) => Promise<readonly T[]>): Promise<T[]> {
    const open = await this.options.openDocument();
    const own = open ? await lookIn({ id: open.projectId, workspaceType: open.workspaceType }) : [];
    const found = [...own];
    // A match in the open work ends the search, so duplicates elsewhere are noticed only when the
    // open work has none.
    if (found.length > 0) return found;
    for (const work of await this.options.listProjects()) found.push(...(await lookIn(work)));
    return found;
  }
}

/**
 * Taking the first two is enough to tell one from several. Both none and more than one are
 * refused, since a decision must not fall on a record picked by chance.
 */
function onlyOne<T>([first, second]: readonly T[], refusal: string): T {
  if (first === undefined || second !== undefined) throw new QuillmereError("busy", refusal);
  return first;
}

/** What the card of a proposal says after a commit that changed nothing. */
function failureDecision(failure: unknown): ProposalDecision {
  if (failure instanceof ProposalTargetChangedError) {
    // The error's own message goes onto the card, so the text about a creation that is gone
    // reaches the author this way.
    return { status: "conflict", statusMessage: failure.message };
  }
  if (
    failure instanceof ProposalCreationWaitsError ||
    failure instanceof ProposalEarlierWaitsError
  ) {
    // Also clears the decision time that was set when the proposal was marked as accepting, so
    // that it waits again as if undecided.
    return { status: "pending", statusMessage: null, decidedAt: null };
  }
  if (failure instanceof ProposalOutdatedError) {
    // The error carries the proposal worked out anew against the present content. Storing these
    // parts is what lets the card show the new difference and a retry confirm it.
    const { baseRevisions, documentWrites, bookOperationBatch, longOperationBatch } =
      failure.current;
    // When the renewed proposal would change nothing, there is no difference to look at, so the
    // error's message is used instead. Batches are added only if present, so a missing one isn't
    // written as an undefined field.
    return {
      status: "conflict",
      statusMessage: changesNothing(failure.current)
        ? failure.message
        : "目标已变化，请检查新差异后重试。",
      baseRevisions,
      documentWrites,
      ...(bookOperationBatch && { bookOperationBatch }),
      ...(longOperationBatch && { longOperationBatch }),
    };
  }
  if (failure instanceof AgentProposalTransactionConflictError) {
    return { status: "conflict", statusMessage: "保存时目标发生了变化，请重新确认后重试。" };
  }
  // Messages of the app's own errors are written to be shown, so they go on the card. A busy
  // transaction and unknown errors get the general sentence instead of technical text.
  const hasOwnText =
    failure instanceof QuillmereError && !(failure instanceof AgentProposalTransactionBusyError);
  return {
    status: "error",
    statusMessage: hasOwnText ? failure.message : "提案写回事务未能开始，可在确认作品状态后重试。",
  };
}
