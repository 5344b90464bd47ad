/*
 * Joins the stores and transaction coordinators for agents' proposals and questions, which share
 * one set of options and so the same locks and queue. Operations that touch a proposal and the
 * conversation run as several queued tasks, one after the other. Creating a proposal writes its
 * file first and the reference second, whereas superseding one first builds an intent and then
 * commits it as a transaction. Because other tasks can run between two steps, each step reads the
 * conversation afresh, and the intent records the revisions that it was built on.
 */
import { allConversationMessages } from "@/domain/conversation/sessions";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { LongLedgerProjections } from "@/domain/novels/changes/chapter-deletion";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import {
  referenceProposalsInConversation,
  withRestoredReplies,
} from "@/domain/proposals/message-references";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { supersededBy } from "@/domain/proposals/superseded";
import { EVERY_SESSION } from "@/storage/conversations/file-store";
import type {
  IsLostMessage,
  ProjectConversationRepository,
} from "@/storage/conversations/repository";
import { projectConversationPath } from "@/storage/files/layout/project-paths";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import { loadLongLedgerProjections } from "@/storage/novels/ledger-projections";
import { assertNotStopped } from "./assert-not-stopped";
import { AgentProposalRepository } from "./records/proposal-repository";
import { AgentQuestionRepository } from "./records/question-repository";
import { type ProposalReconciliation, reconcileReferences } from "./records/reconciliation";
import { AgentProposalGenerationTransactionCoordinator } from "./transactions/generation-coordinator";
import type { AgentProposalGenerationIntent } from "./transactions/generation-intent";
import type { AgentTransactionLocks } from "./transactions/locks";
import {
  AgentProposalTransactionCoordinator,
  type ProposalTransactionOptions,
} from "./transactions/proposal-coordinator";

/**
 * Handed whole to each repository and coordinator that the facade creates.
 */
export interface AgentStorageOptions extends ProposalTransactionOptions {
  readonly conversations: ProjectConversationRepository;
  readonly createOperationId: CreateOperationId;
  now(): string;
}

/**
 * The agents' files in all works: proposals, questions and the transactions that apply them. Its own
 * methods are the operations that span a proposal and the conversation.
 *
 * Every step is a task in the work's queue, which is not re-entrant: none may be called from another.
 */
export class AgentStorageFacade {
  readonly locks: AgentTransactionLocks;
  readonly proposals: AgentProposalRepository;
  readonly questions: AgentQuestionRepository;
  readonly transactions: AgentProposalTransactionCoordinator;
  readonly generations: AgentProposalGenerationTransactionCoordinator;

  constructor(private readonly options: AgentStorageOptions) {
    this.locks = options.locks;
    this.proposals = new AgentProposalRepository(options);
    this.questions = new AgentQuestionRepository(options);
    this.transactions = new AgentProposalTransactionCoordinator(options);
    this.generations = new AgentProposalGenerationTransactionCoordinator(options);
  }

  /** Stores a proposal, then references it in its reply. A failure in between leaves an orphan. */
  async createProposal(proposal: AgentProposal, signal?: AbortSignal): Promise<AgentProposal> {
    // `create` queues its own task, so it has to finish before `runExclusive` starts the next one.
    // Called inside it, it would wait for the task that waits for it.
    const { locks, conversations, now } = this.options;
    const stored = await this.proposals.create(proposal, signal);
    const { workspaceType, projectId } = stored;
    // When this step fails, the stored file remains. A second call with the same proposal gets the
    // stored one back and adds the reference.
    await locks.runExclusive(projectId, async () => {
      // Read inside the task, so that the save builds on the latest conversation and drops no
      // message that was added while the proposal was being stored.
      const { conversation } = await conversations.readCurrent(workspaceType, projectId);
      const time = nextLongRevision(conversation.updatedAt, now());
      const next = referenceProposalsInConversation(conversation, stored, [stored.id], time);
      await conversations.save(workspaceType, projectId, next);
    });
    return stored;
  }

  /** Rejects a pending proposal and stores its replacement, both or neither. */
  async supersedeProposal(
    previous: AgentProposal,
    replacement: AgentProposal,
    decidedAt: string,
    signal?: AbortSignal,
  ): Promise<AgentProposal> {
    // Only one project's queue is entered and one conversation rewritten, so both proposals must
    // belong to the same work.
    const { workspaceType, projectId } = previous;
    if (replacement.projectId !== projectId || replacement.workspaceType !== workspaceType) {
      throw new Error("提案 generation 不属于同一作品。");
    }
    // Building the intent and committing it are two tasks. Another may change the proposal or the
    // conversation in between, which is why the intent carries the revisions of both.
    const intent = await this.options.queue.enqueue(projectId, () => {
      // Checked when the task starts and not when it is queued: the run may have been stopped, or
      // the work locked, during the wait.
      assertNotStopped(signal);
      this.locks.assertMutable(projectId);
      return this.generationIntent(previous, replacement, decidedAt);
    });
    // Runs outside the task above, because the queue is not re-entrant. The replacement is
    // returned only once the commit has succeeded.
    await this.generations.commit(intent, signal);
    return replacement;
  }

  /**
   * Gives the undecided proposals whose replies are lost new ones to stand in: only there can the author
   * decide on them.
   */
  async restoreReplies(
    type: WorkspaceType,
    projectId: string,
    isLost: IsLostMessage,
  ): Promise<void> {
    // The proposals are selected in a task of their own before the conversation is opened. Only
    // those whose assistant message `isLost` reports are passed on.
    const { locks, conversations } = this.options;
    const selected = await this.proposals.select(type, projectId);
    const proposals = selected.proposals.filter(({ assistantMessageId: id }) => isLost(id));
    await locks.runExclusive(projectId, async () => {
      const { conversation } = await conversations.open(type, projectId);
      const next = withRestoredReplies(conversation, proposals);
      // Getting the same object back means that no reply had to be restored, and the file is not
      // rewritten.
      if (next !== conversation) await conversations.save(type, projectId, next);
    });
  }

  /** Opens every proposal of a work, and compares them with its conversation. */
  async reconcileProposals(
    type: WorkspaceType,
    projectId: string,
  ): Promise<ProposalReconciliation> {
    // Goes to the queue without `assertMutable`, as it only reads. All sessions are needed: a
    // proposal referenced in one that was left out would pass for an orphan.
    const { queue, conversations } = this.options;
    const { conversation } = await queue.enqueue(projectId, () =>
      conversations.readCurrent(type, projectId, EVERY_SESSION),
    );
    // The predicate has decided proposals opened too, not just those that wait for the author.
    return reconcileReferences(
      await this.proposals.select(type, projectId, () => true),
      allConversationMessages(conversation).flatMap(({ proposalIds }) => proposalIds),
    );
  }

  loadLongLedgerProjections(
    projectId: string,
    index: LongWorkspaceIndex,
    signal?: AbortSignal,
  ): Promise<LongLedgerProjections> {
    // One task for the whole load, so that no other task in the work's queue can change a ledger
    // file halfway through.
    const { locks, backend } = this.options;
    return locks.runExclusive(projectId, () =>
      loadLongLedgerProjections(backend, projectId, index, signal),
    );
  }

  /**
   * Must run inside a task of the work's queue. It only reads and computes: nothing is stored
   * until the intent is committed.
   */
  private async generationIntent(
    previous: AgentProposal,
    replacement: AgentProposal,
    decidedAt: string,
  ): Promise<AgentProposalGenerationIntent> {
    const { conversationFiles, revisions, createOperationId } = this.options;
    const { workspaceType, projectId, id, revision } = previous;
    const path = projectConversationPath(workspaceType, projectId);
    // The conversation and its raw text come from the same read, so the expected revision belongs
    // to exactly the content that the new conversation is derived from.
    const { conversation, raw } = await conversationFiles.read(path);
    const time = nextLongRevision(conversation.updatedAt, decidedAt);
    // The reply has to name both: the rejected proposal stays on record beside its replacement,
    // and an intent whose reply lacks one of them is treated as damaged on recovery.
    const ids = [id, replacement.id];
    // The reservation holds the revision that must still be stored, the final state the next one:
    // a proposal at revision 1 is reserved at 1 and stored as rejected at 2. The fields of
    // `supersededBy` come after the spread, so that they replace the old status.
    return {
      operationId: createOperationId(),
      projectId,
      workspaceType,
      previousReservation: { proposalId: id, proposalRevision: revision },
      previousFinal: {
        ...previous,
        revision: revision + 1,
        ...supersededBy(replacement.id),
        decidedAt,
      },
      replacement,
      conversationExpectedRevision: await revisions.ofText(raw),
      createdAt: decidedAt,
      schemaVersion: 1,
      conversation: referenceProposalsInConversation(conversation, replacement, ids, time),
    };
  }
}
