/*
 * Swaps a pending proposal for its replacement and updates the conversation, through a write-ahead
 * log. `commit` and `recover` both run as tasks of the work's queue. A commit checks the locks and
 * the reserved state, stores the conversation's pieces and then logs an intent that carries only
 * their manifest. `apply` writes the two proposals first and the conversation file last.
 */
import { parse } from "@/domain/core/schema";
import { agentProposalSchema } from "@/domain/proposals/proposal";
import { conversationFileManifestSchema, manifestTextOf } from "@/storage/conversations/files";
import {
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_APPEND_INTENT_FILE,
  PROJECT_CONVERSATION_FILE,
} from "@/storage/files/layout/project-paths";
import { readValidatedJson } from "@/storage/files/validated-json";
import { assertNotStopped } from "@/storage/proposals/assert-not-stopped";
import { AgentProposalTransactionConflictError } from "@/storage/proposals/errors";
import {
  type AgentProposalGenerationIntent,
  agentProposalGenerationStoredIntentSchema,
  type StoredGenerationIntent,
  validateGenerationIntent,
} from "./generation-intent";
import type { TransactionOptions } from "./proposal-coordinator";
import { proposalFile, type Work, workFilePath } from "./work-files";
import { type IntentRecovery, WriteAheadLog } from "./write-ahead-log";

/** Replaces a pending proposal by a later one, in one step that a crash cannot split. */
export class AgentProposalGenerationTransactionCoordinator {
  private readonly log: WriteAheadLog<StoredGenerationIntent>;

  constructor(private readonly options: TransactionOptions) {
    // The log shares the set behind `locks.generations`, so a work that is entered there is
    // refused by `assertMutable` as well.
    this.log = new WriteAheadLog<StoredGenerationIntent>(options, {
      file: PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
      lockedProjects: options.locks.generations,
      rivalFiles: [PROJECT_AGENT_PROPOSAL_INTENT_FILE, PROJECT_APPEND_INTENT_FILE],
      warnings: {
        unresolvedBackup: "作品存在损坏的提案 generation 事务，编辑保持锁定。",
        rival: "提案 generation 与其它作品事务同时存在，项目保持锁定。",
        recovered: "已恢复上次未完成的提案 generation 事务。",
        corrupt: (backup) => `提案 generation 事务损坏，已备份到 ${backup}；项目保持锁定。`,
      },
      // Accepts both stored versions, so an intent that still holds a whole conversation can be
      // recovered too.
      parse: (stored) => parse(agentProposalGenerationStoredIntentSchema, stored),
      apply: (intent) => this.apply(intent),
    });
  }

  /** The signal counts until the intent is written. */
  async commit(record: AgentProposalGenerationIntent, signal?: AbortSignal): Promise<void> {
    const intent = validateGenerationIntent(record);
    const { queue, locks } = this.options;
    return queue.enqueue(intent.projectId, async () => {
      // The task may have waited long in the queue, so a stop is looked for here and once more
      // after the checks and the storing of pieces. Later stops are ignored, because a logged
      // intent has to be completed.
      assertNotStopped(signal);
      locks.assertMutable(intent.projectId);
      await this.log.assertNoPendingIntent(intent);
      await this.assertReservations(intent);
      // The pieces must be stored before the intent that names them. The other way round, a crash
      // in between would leave an intent whose conversation can't be opened.
      const stored = await this.withStoredConversation(intent);
      assertNotStopped(signal);
      await this.log.commit(stored);
    });
  }

  recover(work: Work): Promise<IntentRecovery> {
    // Skips `assertMutable` on purpose: the work is usually locked by the very transaction that is
    // to be recovered.
    return this.options.queue.enqueue(work.projectId, () => this.log.recover(work));
  }

  private async assertReservations(intent: AgentProposalGenerationIntent): Promise<void> {
    const { backend, revisions } = this.options;
    const { previousReservation, replacement, conversationExpectedRevision } = intent;
    const previousPath = workFilePath(intent, proposalFile(previousReservation.proposalId));
    const previous = await readValidatedJson(backend, previousPath, agentProposalSchema);
    // The proposal on disk must still be the pending one that was reserved, the replacement's file
    // must not exist yet (`null`), and the conversation must be at its expected revision. With a
    // reservation at revision 3, a stored revision 4 is a conflict, and the files are then not
    // looked at.
    const isUnchanged =
      previous.revision === previousReservation.proposalRevision &&
      previous.status === "pending" &&
      (await revisions.fileMatches(intent, proposalFile(replacement.id), null)) &&
      (await revisions.fileMatches(
        intent,
        PROJECT_CONVERSATION_FILE,
        conversationExpectedRevision,
      ));
    if (!isUnchanged) throw new AgentProposalTransactionConflictError();
  }

  /** Writes the conversation's pieces, and gives the intent that only names them. */
  private async withStoredConversation({ conversation, ...rest }: AgentProposalGenerationIntent) {
    const path = workFilePath(rest, PROJECT_CONVERSATION_FILE);
    const { raw } = await this.options.conversationFiles.prepare(path, conversation);
    const conversationManifest = parse(conversationFileManifestSchema, JSON.parse(raw));
    return { ...rest, schemaVersion: 2, conversationManifest } as const;
  }

  private async apply(stored: StoredGenerationIntent): Promise<void> {
    const { writer, conversationFiles } = this.options;
    // A version 1 intent gets its pieces stored now, so both versions go on from a manifest.
    const { conversationManifest, ...intent } =
      stored.schemaVersion === 1 ? await this.withStoredConversation(stored) : stored;
    const path = workFilePath(intent, PROJECT_CONVERSATION_FILE);
    const text = manifestTextOf(conversationManifest.index);
    // With a damaged piece the chat stays as it is: it must not keep the author from the texts.
    const read = await conversationFiles.read(path, text).catch(() => null);
    if (read) {
      const { conversation } = read;
      // Version 2 can't be checked for message references when it is parsed. Posing as version 1
      // with the conversation just read applies those rules, and a failure throws before the first
      // write.
      validateGenerationIntent({ ...intent, schemaVersion: 1, conversation });
    }

    // The chat follows the proposals, so it never names a replacement that isn't stored. Running
    // this again after a crash writes the same contents.
    for (const proposal of [intent.previousFinal, intent.replacement]) {
      const proposalPath = workFilePath(intent, proposalFile(proposal.id));
      await writer.writeJson(proposalPath, proposal, agentProposalSchema);
    }
    if (read) await writer.write(path, text);
  }
}
