import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import {
  bookFilePlan,
  type FilePlan,
  longFilePlan,
  type PlannedWrite,
} from "@/domain/proposals/applying/file-plan";
import {
  currentBookProposalBatch,
  currentLongProposalBatch,
} from "@/domain/proposals/applying/rebase";
import {
  replacesNewerBookRecordText,
  replacesNewerLongRecordText,
} from "@/domain/proposals/applying/record-texts";
import {
  isTextFile,
  removedTextLane,
  type WorkFile,
} from "@/domain/proposals/applying/removed-texts";
import { durableLongOperationBatch } from "@/domain/proposals/batches/durable-batch";
import type {
  IntentFileDelete,
  IntentFileWrite,
  ProposalUndoSnapshot,
} from "@/domain/proposals/intent";
import { referenceProposalsInConversation } from "@/domain/proposals/message-references";
import { type AgentProposal, agentProposalSchema } from "@/domain/proposals/proposal";
import {
  PROJECT_CONVERSATION_FILE,
  PROJECT_MANIFEST_FILE,
} from "@/storage/files/layout/project-paths";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { jsonIn } from "@/storage/files/validated-json";
import { AgentProposalTransactionConflictError } from "@/storage/proposals/errors";
import {
  assertFileCountFits,
  type FileChanges,
  fileWrite,
  type IntentBuilderOptions,
  novelRecordWrites,
  type PreparedProposal,
  prepareIntent,
  replacingWrite,
} from "./intent-files";
import { type Work, workFilePath } from "./work-files";

/** What happens to a text that has changed since the proposal was staged. */
export type NewerTextPolicy = "conflict" | "replace";

interface WorkspacePlan extends FileChanges {
  /** With its batch re-based on the work as it is now. */
  readonly proposal: AgentProposal;
}

/**
 * The intent that applies an accepted proposal: the work's files, the conversation, and the proposal
 * as "applied" with what is needed to undo it. Writes nothing but pieces of the conversation.
 */
export async function buildApplyIntent(
  options: IntentBuilderOptions,
  accepting: AgentProposal,
  newerText: NewerTextPolicy,
): Promise<PreparedProposal> {
  if (accepting.status !== "accepting") throw new Error("只有 accepting 提案可以构建写回事务。");
  const planWorkspace = accepting.workspaceType === "long" ? longWorkspacePlan : bookWorkspacePlan;
  const { proposal, ...changes } = await planWorkspace(options, accepting, newerText);
  const undoSnapshot = await captureProposalUndo(options, proposal, changes);
  const decidedAt = options.now();
  const applied = parse(agentProposalSchema, {
    ...proposal,
    revision: proposal.revision + 1,
    status: "applied",
    statusMessage: null,
    decidedAt,
    appliedAt: decidedAt,
    ...(undoSnapshot && { undoSnapshot }),
  });
  const fileWrites = [...changes.fileWrites, await conversationWrite(options, proposal)];
  return prepareIntent(options, applied, { ...changes, fileWrites });
}

async function bookWorkspacePlan(
  options: IntentBuilderOptions,
  proposal: AgentProposal,
  newerText: NewerTextPolicy,
): Promise<WorkspacePlan> {
  const { projectId, bookOperationBatch: stored } = proposal;
  if (!stored) throw new Error("当前短篇或剧本提案缺少可自包含重放的结构批次。");
  const manifest = await options.books.loadManifest(stored.workspaceType, projectId);
  if (manifest.id !== projectId) throw new Error("提案与当前作品身份不匹配。");
  const batch = currentBookProposalBatch(stored, manifest, options.now());
  if (newerText === "conflict" && replacesNewerBookRecordText(stored, manifest)) {
    throw new AgentProposalTransactionConflictError();
  }
  const files = await documentChanges(options, proposal, bookFilePlan(batch), newerText);
  const manifestText = serializeJson(batch.resultManifest);
  const manifestWrite = await replacingWrite(
    options,
    proposal,
    PROJECT_MANIFEST_FILE,
    manifestText,
  );
  return {
    proposal: { ...proposal, bookOperationBatch: batch },
    fileWrites: [...files.fileWrites, manifestWrite],
    fileDeletes: files.fileDeletes,
  };
}

async function longWorkspacePlan(
  options: IntentBuilderOptions,
  proposal: AgentProposal,
  newerText: NewerTextPolicy,
): Promise<WorkspacePlan> {
  const { projectId, longOperationBatch: stored } = proposal;
  if (!stored) throw new Error("当前长篇提案缺少可自包含重放的结构批次。");
  const { manifest, index } = await options.novels.load(projectId); // which checks its identity
  const batch = currentLongProposalBatch(stored, index, options.now());
  if (newerText === "conflict" && replacesNewerLongRecordText(stored, index)) {
    throw new AgentProposalTransactionConflictError();
  }
  const files = await documentChanges(options, proposal, longFilePlan(batch), newerText);
  const records = await novelRecordWrites(options, proposal, manifest, batch.resultIndex);
  return {
    proposal: { ...proposal, longOperationBatch: durableLongOperationBatch(batch) },
    fileWrites: [...files.fileWrites, records.indexWrite, records.manifestWrite],
    fileDeletes: files.fileDeletes,
    writtenNovel: records.writtenNovel,
  };
}

async function documentChanges(
  options: IntentBuilderOptions,
  proposal: AgentProposal,
  { writes, removedFiles }: FilePlan,
  newerText: NewerTextPolicy,
): Promise<FileChanges> {
  assertFileCountFits(writes.length + removedFiles.length);
  const fileWrites = await mapConcurrently(writes, (write) =>
    documentWrite(options, proposal, write, newerText),
  );
  return { fileWrites, fileDeletes: await removals(options, proposal, removedFiles, newerText) };
}

async function removals(
  { revisions }: IntentBuilderOptions,
  proposal: AgentProposal,
  files: readonly WorkFile[],
  newerText: NewerTextPolicy,
): Promise<readonly IntentFileDelete[]> {
  const staged = new Map(proposal.baseRevisions.map((base) => [base.targetLane, base.revision]));
  const deletes = await mapConcurrently(files, async (file) => {
    const stored = await revisions.ofFile(proposal, file.path);
    // An index may name a file that never existed, which must not make its owner undeletable.
    if (stored === null) return [];
    const hasText = isTextFile(file) && stored.characterCount > 0;
    const isNewer = hasText && stored.value !== staged.get(removedTextLane(file))?.value;
    if (isNewer && newerText === "conflict") throw new AgentProposalTransactionConflictError();
    return [{ path: file.path, expectedContentRevision: stored }];
  });
  return deletes.flat();
}

async function documentWrite(
  options: IntentBuilderOptions,
  work: Work,
  { path, baseRevision, finalContent }: PlannedWrite,
  newerText: NewerTextPolicy,
): Promise<IntentFileWrite> {
  if (baseRevision === null) return fileWrite(path, null, finalContent);
  const write = await replacingWrite(options, work, path, finalContent);
  const stored = write.expectedContentRevision?.value;
  if (newerText === "replace" || stored === undefined || stored === baseRevision.value)
    return write;
  if (stored === (await options.revisions.ofText(finalContent)).value) return write;
  throw new AgentProposalTransactionConflictError();
}

/** The changes that take these back. A book's proposal that creates something gets none. */
async function captureProposalUndo(
  { backend, revisions }: IntentBuilderOptions,
  proposal: AgentProposal,
  { fileWrites, fileDeletes, writtenNovel }: FileChanges,
): Promise<ProposalUndoSnapshot | undefined> {
  if (!writtenNovel && proposal.operations.some(({ kind }) => kind === "create")) return undefined;
  const textBefore = (path: string) => backend.read(workFilePath(proposal, path));
  const overwritten: IntentFileWrite[] = [];
  const created: IntentFileDelete[] = [];
  for (const { path, content, expectedContentRevision } of fileWrites) {
    if (writtenNovel && path === LONG_WORKSPACE_INDEX_PATH) {
      // The old index is not kept: an undo reverts the batch's fragments.
      overwritten.push(fileWrite(path, writtenNovel.indexRevision, ""));
      continue;
    }
    const written = await revisions.ofText(content);
    if (expectedContentRevision === null) created.push({ path, expectedContentRevision: written });
    else overwritten.push(fileWrite(path, written, await textBefore(path)));
  }
  const removed = await mapConcurrently(fileDeletes, async ({ path }) =>
    restoringWrite(path, await textBefore(path)),
  );
  return {
    ...(writtenNovel && { indexPath: LONG_WORKSPACE_INDEX_PATH }),
    fileWrites: [...overwritten, ...removed],
    fileDeletes: created,
  };
}

/** A damaged record comes back as plain text: an intent with invalid JSON would be refused. */
function restoringWrite(path: string, content: string): IntentFileWrite {
  const write = fileWrite(path, null, content);
  const isDamaged = write.contentType === "json" && jsonIn(content) === undefined;
  return isDamaged ? { ...write, contentType: "text" } : write;
}

async function conversationWrite(
  { conversationFiles, revisions }: IntentBuilderOptions,
  proposal: AgentProposal,
): Promise<IntentFileWrite> {
  const path = workFilePath(proposal, PROJECT_CONVERSATION_FILE);
  const stored = await conversationFiles.read(path);
  const next = referenceProposalsInConversation(stored.conversation, proposal, [proposal.id]);
  const { raw } = await conversationFiles.prepare(path, next);
  return fileWrite(PROJECT_CONVERSATION_FILE, await revisions.ofText(stored.raw), raw);
}
