/*
 * Carries out the file changes of a proposal as one transaction. A commit builds the intent inside
 * the work's queue, compares it with the project, the stored proposal and the revisions on disk,
 * and only then hands it to the write-ahead log. Applying writes the ordinary files, then deletes,
 * and finally writes the conversation and the proposal. Recovery goes through the log without the
 * comparison of revisions, since an interrupted transaction may have changed some files already.
 */
import type { ContentRevision } from "@/domain/agent/revisions";
import { bookProjectManifestSchema } from "@/domain/books/manifest";
import { parse } from "@/domain/core/schema";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import {
  type AgentProposalIntent,
  agentProposalIntentSchema,
  type IntentFileWrite,
} from "@/domain/proposals/intent";
import { agentProposalSchema } from "@/domain/proposals/proposal";
import type { ConversationFileStore } from "@/storage/conversations/file-store";
import {
  PROJECT_AGENT_PROPOSAL_INTENT_FILE,
  PROJECT_APPEND_INTENT_FILE,
  PROJECT_CONVERSATION_FILE,
  PROJECT_MANIFEST_FILE,
} from "@/storage/files/layout/project-paths";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { readValidatedJson } from "@/storage/files/validated-json";
import type { LoadedLongProject } from "@/storage/novels/parse-cache";
import type { NovelRecords } from "@/storage/novels/records";
import { AgentProposalTransactionConflictError } from "@/storage/proposals/errors";
import type { ContentRevisions } from "./content-revisions";
import { validatePersistedIntent } from "./intent-rules";
import { proposalFile, type Work, workFilePath } from "./work-files";
import { type IntentRecovery, WriteAheadLog, type WriteAheadOptions } from "./write-ahead-log";

export interface TransactionOptions extends WriteAheadOptions {
  readonly queue: ProjectOperationQueue;
  readonly conversationFiles: ConversationFileStore;
  readonly revisions: ContentRevisions;
}

export interface ProposalTransactionOptions extends TransactionOptions {
  readonly novels: NovelRecords;
}

export interface PreparedIntent {
  readonly intent: AgentProposalIntent;
  readonly writtenNovel?: WrittenNovel;
}

/** The records whose text an intent writes, so that nobody has to parse or hash it again. */
export interface WrittenNovel {
  readonly novel: LoadedLongProject;
  /**
   * Must belong to the index text in the same intent, because it is cached as that file's revision
   * without another look.
   */
  readonly indexRevision: ContentRevision;
}

/** The only writer of the file changes of accepted and undone proposals. */
export class AgentProposalTransactionCoordinator {
  private readonly log: WriteAheadLog<AgentProposalIntent>;

  constructor(private readonly options: ProposalTransactionOptions) {
    // The log and the locks share the set `locks.proposals`, so a work entered there is closed to
    // new commits.
    this.log = new WriteAheadLog(options, {
      file: PROJECT_AGENT_PROPOSAL_INTENT_FILE,
      lockedProjects: options.locks.proposals,
      rivalFiles: [PROJECT_APPEND_INTENT_FILE],
      warnings: {
        unresolvedBackup: "作品存在未解决的损坏智能体事务，编辑保持锁定。",
        rival: "正文追加事务与智能体事务同时存在，项目保持锁定并等待人工恢复。",
        recovered: "已恢复上次未完成的智能体提案事务。",
        corrupt: (backup) => `智能体事务损坏，已备份到 ${backup}；项目保持锁定。`,
      },
      // Used for what comes back from disk, so the rules run without a serialized file to pass
      // over.
      parse(stored) {
        const intent = parse(agentProposalIntentSchema, stored);
        validatePersistedIntent(intent);
        return intent;
      },
      apply: (intent) => this.applyPersistedIntent(intent),
    });
  }

  async commit(intent: AgentProposalIntent): Promise<void> {
    // Takes the same path as a prepared intent but without a written novel, so all its JSON is
    // parsed and no cache is filled.
    await this.commitPrepared(intent.projectId, async () => ({ intent }));
  }

  /**
   * Builds and commits an intent in one task of the work's queue, so nothing changes in between.
   * `prepare` must not call anything that queues: it would wait for itself.
   */
  commitPrepared<Prepared extends PreparedIntent>(
    projectId: string,
    prepare: () => Promise<Prepared>,
  ): Promise<Prepared> {
    const { locks, novels, revisions } = this.options;
    // `runExclusive` looks at the locks when the task starts, not when it is queued, so a lock set
    // in the meantime still counts.
    return locks.runExclusive(projectId, async () => {
      const prepared = await prepare();
      const { writtenNovel } = prepared;
      // The checks and the log use this parsed copy, while the caller gets back what it prepared.
      const intent = parse(agentProposalIntentSchema, prepared.intent);
      if (intent.projectId !== projectId) throw new Error("提案事务与排队作品不匹配。");
      // Only the index of a novel that was just serialized is spared the JSON check. Without a
      // written novel this is `undefined`, which matches no path.
      validatePersistedIntent(intent, writtenNovel?.novel.manifest.workspaceIndexFile.path);
      await this.assertProjectExists(intent);
      await this.log.assertNoPendingIntent(intent);
      await this.assertProposalReservation(intent);
      await this.assertExpectedRevisions(intent);
      // A conversation with a missing piece fails the commit here, while nothing has been logged.
      // During a replay the same failure only drops the chat.
      const conversation = await this.readConversationWrite(intent);
      // The checks that can refuse the intent stand above this line. Past it, a failure no longer
      // means that the files are unchanged.
      await this.log.commit(intent);
      if (conversation) {
        // Old pieces may go only now: until the new conversation file is in place, the one on disk
        // still names them.
        const path = workFilePath(intent, PROJECT_CONVERSATION_FILE);
        await this.options.conversationFiles.collectGarbage(path);
      }
      // Filled after the commit, since before it the caches would describe texts that aren't on
      // disk.
      if (writtenNovel) {
        await novels.cacheWritten(writtenNovel.novel);
        await revisions.cacheIndexRevision(intent, writtenNovel.indexRevision);
      }
      return prepared;
    });
  }

  /** A valid intent is always completed: its reservation and revisions are not checked again. */
  recover(work: Work): Promise<IntentRecovery> {
    return this.options.queue.enqueue(work.projectId, () => this.log.recover(work));
  }

  private async assertProjectExists(work: Work): Promise<void> {
    const { backend } = this.options;
    const path = workFilePath(work, PROJECT_MANIFEST_FILE);
    if (!(await backend.exists(path))) throw new Error("提案目标作品不存在。");
    // The two kinds of work keep different manifests in the same place, so the schema follows the
    // intent's type.
    const manifest = await (work.workspaceType === "long"
      ? readValidatedJson(backend, path, LongProjectManifestSchema)
      : readValidatedJson(backend, path, bookProjectManifestSchema));
    // An id's prefix names the type of its work.
    if (manifest.id !== work.projectId) throw new Error("提案目标作品身份不匹配。");
  }

  private async assertProposalReservation(intent: AgentProposalIntent): Promise<void> {
    const path = workFilePath(intent, proposalFile(intent.proposalId));
    const stored = await readValidatedJson(this.options.backend, path, agentProposalSchema);
    const isSameProposal = stored.id === intent.proposalId && stored.projectId === intent.projectId;
    // Equality is required here, in contrast to the final state: an intent built on revision 4
    // conflicts once the file has reached 5, for example through another decision.
    if (!isSameProposal || stored.revision !== intent.proposalRevision) {
      throw new AgentProposalTransactionConflictError();
    }
  }

  private async assertExpectedRevisions(intent: AgentProposalIntent): Promise<void> {
    // Deletes are compared as well, so a file that was edited after the intent was built isn't
    // removed. The first mismatch ends the commit.
    for (const { path, expectedContentRevision } of [...intent.fileWrites, ...intent.fileDeletes]) {
      if (!(await this.options.revisions.fileMatches(intent, path, expectedContentRevision))) {
        throw new AgentProposalTransactionConflictError();
      }
    }
  }

  /** Fails unless the new conversation can be opened, with every piece that it names. */
  private async readConversationWrite(intent: AgentProposalIntent) {
    const write = intent.fileWrites.find(({ path }) => path === PROJECT_CONVERSATION_FILE);
    if (!write) return undefined;
    return this.options.conversationFiles.read(workFilePath(intent, write.path), write.content);
  }

  /** The proposal's own file comes last, so "applied" on disk means that everything else is there. */
  private async applyPersistedIntent(intent: AgentProposalIntent): Promise<void> {
    const { backend, writer, conversationFiles } = this.options;
    // Checked here again because a recovery gets to this point without the checks of
    // `commitPrepared`.
    await this.assertProjectExists(intent);
    // With a damaged piece the chat stays as it is: it must not keep the author from the texts.
    const conversation = await this.readConversationWrite(intent).catch(() => null);
    // Drops the conversation write if it couldn't be read. An intent without one also gives
    // `undefined` rather than `null`, and the filter then has nothing to drop.
    const writes = intent.fileWrites.filter(
      ({ path }) => conversation !== null || path !== PROJECT_CONVERSATION_FILE,
    );
    const isFinal = ({ path }: IntentFileWrite) =>
      path === PROJECT_CONVERSATION_FILE || path === proposalFile(intent.proposalId);
    // A conversation that isn't yet split into pieces goes through its store instead of being
    // written as the intent's raw text.
    const write = ({ path, content }: IntentFileWrite) =>
      path === PROJECT_CONVERSATION_FILE && conversation?.segmented === false
        ? conversationFiles.write(workFilePath(intent, path), conversation.conversation)
        : writer.write(workFilePath(intent, path), content);

    // Each pass keeps the intent's order. For writes of a chapter, the conversation and the
    // proposal plus one delete, the order is chapter, delete, conversation, proposal. A crash on
    // the way leaves the proposal's file as it was, and a replay can do the steps again from the
    // start.
    for (const file of writes) if (!isFinal(file)) await write(file);
    for (const { path } of intent.fileDeletes) await backend.delete(workFilePath(intent, path));
    for (const file of writes) if (isFinal(file)) await write(file);
  }
}
