import { agentTargetLane } from "@/domain/agent/targets";
import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import { anyCollision, needsConfirmation } from "@/domain/core/text/merge/collision";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import { bookFilePlan, longFilePlan } from "@/domain/proposals/applying/file-plan";
import {
  mergeNewerBookValues,
  mergeNewerLongValues,
} from "@/domain/proposals/applying/newer-values";
import {
  currentBookProposalBatch,
  currentLongProposalBatch,
  withLongDocumentWrites,
} from "@/domain/proposals/applying/rebase";
import { durableLongOperationBatch } from "@/domain/proposals/batches/durable-batch";
import type { LongWorkspaceOperationBatch } from "@/domain/proposals/batches/operation-batch";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import type {
  IntentFileDelete,
  IntentFileWrite,
  ProposalUndoSnapshot,
} from "@/domain/proposals/intent";
import {
  proposalAssistantMessage,
  referenceProposalsInConversation,
} from "@/domain/proposals/message-references";
import { resolveLongTargetFileReference } from "@/domain/proposals/planning/long/locations";
import { chapterTarget } from "@/domain/proposals/planning/long/targets";
import { longOrderContext } from "@/domain/proposals/planning/merge/order-context";
import { ProposalTargetChangedError } from "@/domain/proposals/planning/merge/snapshot-changes";
import { type AgentProposal, agentProposalSchema } from "@/domain/proposals/proposal";
import {
  PROJECT_CONVERSATION_FILE,
  PROJECT_MANIFEST_FILE,
} from "@/storage/files/layout/project-paths";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { jsonIn } from "@/storage/files/validated-json";
import { ProposalOutdatedError } from "@/storage/proposals/errors";
import { type CurrentFiles, currentFiles } from "./current-files";
import {
  type FileChanges,
  fileWrite,
  type IntentBuilderOptions,
  novelRecordWrites,
  type PreparedProposal,
  prepareIntent,
  replacingWrite,
} from "./intent-files";
import { workFilePath } from "./work-files";

interface AcceptedDecision {
  /** Whether the author has seen the card of a conflict. */
  readonly confirmed: boolean;
  /** The proposals of the same run that were made later and are written already, the last written first. */
  readonly later: readonly AgentProposal[];
}

/**
 * The intent that applies an accepted proposal: the work's files, the conversation, and the proposal
 * as "applied" with what is needed to undo it. Writes nothing but pieces of the conversation.
 */
export async function buildApplyIntent(
  options: IntentBuilderOptions,
  accepting: AgentProposal,
  decision: AcceptedDecision,
): Promise<PreparedProposal> {
  if (accepting.status !== "accepting") throw new Error("只有 accepting 提案可以构建写回事务。");
  const planWorkspace = accepting.workspaceType === "long" ? longWorkspacePlan : bookWorkspacePlan;
  const { proposal, ...changes } = await planWorkspace(options, accepting, decision);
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
  const fileWrites = [...changes.fileWrites, ...(await conversationWrites(options, proposal))];
  return prepareIntent(options, applied, { ...changes, fileWrites });
}

interface WorkspacePlan extends FileChanges {
  /** Re-based on the work as it is now. */
  readonly proposal: AgentProposal;
}

async function bookWorkspacePlan(
  options: IntentBuilderOptions,
  proposal: AgentProposal,
  { confirmed, later }: AcceptedDecision,
): Promise<WorkspacePlan> {
  const { projectId, bookOperationBatch: stored } = proposal;
  if (!stored) throw new Error("当前短篇或剧本提案缺少可自包含重放的结构批次。");
  const manifest = await options.books.loadManifest(stored.workspaceType, projectId);
  if (manifest.id !== projectId) throw new Error("提案与当前作品身份不匹配。");
  const structure = currentBookProposalBatch(stored, manifest, options.now());
  const values = mergeNewerBookValues(stored, structure);
  const files = await currentFiles(options, proposal, bookFilePlan(structure), later);
  const batch = { ...values.batch, documentWrites: files.documentWrites };
  const current = withCurrentTexts({ ...proposal, bookOperationBatch: batch }, files);
  if (needsConfirmation(anyCollision([values, files]), confirmed)) {
    throw new ProposalOutdatedError(current);
  }

  const text = serializeJson(batch.resultManifest);
  const manifestWrite = await replacingWrite(options, proposal, PROJECT_MANIFEST_FILE, text);
  return {
    proposal: current,
    fileWrites: [...files.fileWrites, manifestWrite],
    fileDeletes: files.fileDeletes,
  };
}

async function longWorkspacePlan(
  options: IntentBuilderOptions,
  proposal: AgentProposal,
  { confirmed, later }: AcceptedDecision,
): Promise<WorkspacePlan> {
  const { projectId, longOperationBatch: stored } = proposal;
  if (!stored) throw new Error("当前长篇提案缺少可自包含重放的结构批次。");
  const { manifest, index } = await options.novels.load(projectId); // which checks its identity
  const structure = currentLongProposalBatch(stored, index, options.now());
  await assertCommittedTexts(options, proposal, structure);
  const values = mergeNewerLongValues(stored, structure);
  const files = await currentFiles(options, proposal, longFilePlan(structure), later);
  const batch = withLongDocumentWrites(values.batch, files.documentWrites);
  const isOutdated = needsConfirmation(anyCollision([values, files]), confirmed);
  // A proposal that waits on needs the neighbours by which a later acceptance finds its place.
  const neighbours = isOutdated
    ? longOrderContext(batch.baseIndex, batch.resultIndex, 0)
    : undefined;
  const longOperationBatch = durableLongOperationBatch(batch, neighbours);
  const current = withCurrentTexts({ ...proposal, longOperationBatch }, files);
  if (isOutdated) throw new ProposalOutdatedError(current);

  const novel = await novelRecordWrites(options, proposal, manifest, batch.resultIndex);
  return {
    proposal: current,
    fileWrites: [...files.fileWrites, novel.indexWrite, novel.manifestWrite],
    fileDeletes: files.fileDeletes,
    writtenNovel: novel.writtenNovel,
  };
}

/**
 * A commit vouches for the texts of its chapters and of its checkpoint as the agent has read them.
 * Confirming it can't make that true of others.
 */
async function assertCommittedTexts(
  { revisions }: IntentBuilderOptions,
  { kind, operations, documentWrites, baseRevisions, ...work }: AgentProposal,
  { baseIndex }: LongWorkspaceOperationBatch,
): Promise<void> {
  if (kind !== "continuity-commit") return;
  const read = new Map(baseRevisions.map(({ targetLane, revision }) => [targetLane, revision]));
  const bodies = operations.flatMap((operation) =>
    operation.kind === "continuity-commit"
      ? operation.chapterIds.map((id) => chapterTarget(id, "body"))
      : [],
  );
  for (const target of [...bodies, ...documentWrites.map((write) => write.target)]) {
    const expected = read.get(agentTargetLane(target));
    if (!expected || target.workspaceType !== "long") continue; // older proposals lack the bodies
    const file = resolveLongTargetFileReference(baseIndex, target);
    const stored = file && (await revisions.ofFile(work, file.reference.path));
    if (stored?.value !== expected.value)
      throw new ProposalTargetChangedError(COMMITTED_TEXTS_CHANGED);
  }
}

const COMMITTED_TEXTS_CHANGED =
  "归档所依据的正文还没有保存，或后来改过。请先接受同一轮的其他修改；仍不行就拒绝它，让智能体重新归档。";

/** The proposal with the texts that it was merged with, for its card and for the next attempt. */
function withCurrentTexts(
  proposal: AgentProposal,
  { documentWrites, newerRemovals }: CurrentFiles<AgentProposalDocumentWrite>,
): AgentProposal {
  const writes = [...documentWrites, ...newerRemovals.map(({ write }) => write)];
  const revisions = documentWrites.flatMap(({ targetLane, baseRevision: revision }) =>
    revision ? [{ targetLane, revision }] : [],
  );
  const removed = newerRemovals.map(({ base }) => base);
  return {
    ...proposal,
    documentWrites: lastOfEachLane([...proposal.documentWrites, ...writes]),
    baseRevisions: lastOfEachLane([...proposal.baseRevisions, ...revisions, ...removed]),
  };
}

function lastOfEachLane<T extends { readonly targetLane: string }>(entries: readonly T[]) {
  return [...new Map(entries.map((entry) => [entry.targetLane, entry])).values()];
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
    if (expectedContentRevision === null) {
      created.push({ path, expectedContentRevision: written });
    } else if (expectedContentRevision.value !== written.value) {
      // A commit to the ledger writes texts as they are, and later changes of them don't concern it.
      overwritten.push(fileWrite(path, written, await textBefore(path)));
    }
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

/**
 * None without exactly one reply to reference. After a damaged chat was set aside, it may be gone, or
 * come back from another device beside its stand-in.
 */
async function conversationWrites(
  { conversationFiles, revisions }: IntentBuilderOptions,
  proposal: AgentProposal,
): Promise<readonly IntentFileWrite[]> {
  const path = workFilePath(proposal, PROJECT_CONVERSATION_FILE);
  const stored = await conversationFiles.read(path);
  if (!proposalAssistantMessage(stored.conversation, proposal)) return [];
  const next = referenceProposalsInConversation(stored.conversation, proposal, [proposal.id]);
  const { raw } = await conversationFiles.prepare(path, next);
  return [fileWrite(PROJECT_CONVERSATION_FILE, await revisions.ofText(stored.raw), raw)];
}
