/*
 * Turns the undo snapshot of an applied proposal into a new set of file changes, which
 * `prepareIntent` makes into an intent. Documents go back to the text in the snapshot, provided
 * that the files still have the revisions it expects. Index and manifest are instead derived from
 * what is loaded now, so that later changes to other objects survive. A book and a novel take
 * separate paths, and both end in an error with a message for the user as soon as one obstacle is
 * found, before any intent is prepared.
 */
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import { areRecordedSince, waitsForLaterRecords } from "@/domain/proposals/applying/later-records";
import { strandedProposal } from "@/domain/proposals/applying/missing-creation";
import { isTextFile } from "@/domain/proposals/applying/removed-texts";
import type { UndoObstacle } from "@/domain/proposals/applying/revert-changes";
import { revertedLongIndex } from "@/domain/proposals/applying/revert-index";
import { revertedBookManifest } from "@/domain/proposals/applying/revert-manifest";
import type { IntentFileDelete, ProposalUndoSnapshot } from "@/domain/proposals/intent";
import { type AgentProposal, agentProposalSchema } from "@/domain/proposals/proposal";
import { PROJECT_MANIFEST_FILE } from "@/storage/files/layout/project-paths";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { ProposalNeededError } from "@/storage/proposals/errors";
import {
  type FileChanges,
  type IntentBuilderOptions,
  novelRecordWrites,
  type PreparedProposal,
  prepareIntent,
  replacingWrite,
} from "./intent-files";
import type { Work } from "./work-files";

/**
 * The intent that takes an applied proposal back, unless anything it wrote has changed since, or one
 * of the `waiting` proposals needs what it has created.
 */
export async function buildUndoIntent(
  options: IntentBuilderOptions,
  applied: AgentProposal,
  waiting: readonly AgentProposal[],
): Promise<PreparedProposal> {
  const { workspaceType, undoSnapshot: snapshot } = applied;
  // An undone proposal keeps the status "applied", so `discardedAt` is what refuses a second undo.
  if (applied.status !== "applied" || applied.discardedAt !== undefined || !snapshot) {
    throw nothingToUndo();
  }
  // One time serves both as the proposal's `discardedAt` and as the input for the new manifest or
  // index time.
  const discardedAt = options.now();
  const changes =
    workspaceType === "long"
      ? await restoreNovel(options, applied, snapshot, discardedAt, waiting)
      : await restoreBook(options, applied, snapshot, discardedAt);
  const undone = parse(agentProposalSchema, {
    ...applied,
    revision: applied.revision + 1,
    discardedAt,
    statusMessage: "已撤销这次修改，恢复到应用前的内容。",
  });
  return prepareIntent(options, undone, changes);
}

/**
 * Needs no `waiting` proposals, unlike `restoreNovel`, because an undo in a book takes no creation
 * back.
 */
async function restoreBook(
  options: IntentBuilderOptions,
  applied: AgentProposal,
  { fileWrites, fileDeletes }: ProposalUndoSnapshot,
  now: string,
): Promise<FileChanges> {
  const batch = applied.bookOperationBatch;
  if (!batch) throw nothingToUndo();
  // The manifest is kept out of the check for changes: it may well differ from the snapshot, and
  // is rebuilt below.
  const documents = fileWrites.filter(({ path }) => path !== PROJECT_MANIFEST_FILE);
  await assertUnchanged(options, applied, { fileWrites: documents, fileDeletes });
  const current = await options.books.loadManifest(batch.workspaceType, applied.projectId);
  // A string is the obstacle that prevents the undo, anything else the reverted manifest.
  const reverted = revertedBookManifest(batch, current, nextLongRevision(current.updatedAt, now));
  if (typeof reverted === "string") throw notUndoable(reverted);
  const text = serializeJson(reverted);
  const manifestWrite = await replacingWrite(options, applied, PROJECT_MANIFEST_FILE, text);
  return { fileWrites: [...documents, manifestWrite], fileDeletes };
}

/**
 * The index and the manifest are made from today's, since the app keeps writing times into them. Only
 * in a novel can a creation be undone.
 */
async function restoreNovel(
  options: IntentBuilderOptions,
  applied: AgentProposal,
  { indexPath, fileWrites, ...snapshot }: ProposalUndoSnapshot,
  now: string,
  waiting: readonly AgentProposal[],
): Promise<FileChanges> {
  const batch = applied.longOperationBatch;
  if (!batch) throw new QuillmereError("storage", "撤销记录缺少长篇索引片段。");
  const documents = fileWrites.filter(
    ({ path }) => path !== indexPath && path !== PROJECT_MANIFEST_FILE,
  );
  // Has to come before `assertUnchanged`, which would otherwise compare renumbered records with
  // their old revisions and refuse the undo.
  const fileDeletes = await withTodaysRecords(options, applied, snapshot.fileDeletes);
  await assertUnchanged(options, applied, { fileWrites: documents, fileDeletes });
  const { manifest, index } = await options.novels.load(applied.projectId);
  const time = nextLongRevision(index.updatedAt, now);
  const reverted = revertedLongIndex(batch, index, time);
  if (typeof reverted === "string") {
    // An obstacle that comes from later records is reported as "recorded", since that message
    // tells the user which undo has to come first.
    throw notUndoable(waitsForLaterRecords(batch, index, time) ? "recorded" : reverted);
  }
  // A later record can also rest on a document whose index entry reverts without trouble, so the
  // paths are checked too. Continuity commits are exempt, which lets records be undone in any
  // order.
  const paths = new Set([...documents, ...fileDeletes].map(({ path }) => path));
  if (applied.kind !== "continuity-commit" && areRecordedSince(batch, index, paths)) {
    throw notUndoable("recorded");
  }
  // Looks at the index as it would be after the undo, so it can't run before `revertedLongIndex`
  // has succeeded.
  const stranded = strandedProposal(applied, reverted, waiting);
  if (stranded) throw new ProposalNeededError(stranded);
  const records = await novelRecordWrites(options, applied, manifest, reverted);
  return {
    fileWrites: [...documents, records.indexWrite, records.manifestWrite],
    fileDeletes,
    writtenNovel: records.writtenNovel,
  };
}

/** A sync may have numbered a ledger record anew. Only the app writes them, so each goes as it is. */
function withTodaysRecords(
  { revisions }: IntentBuilderOptions,
  work: Work,
  fileDeletes: readonly IntentFileDelete[],
): Promise<readonly IntentFileDelete[]> {
  return mapConcurrently(fileDeletes, async (file) => {
    // Texts keep the revision from the snapshot, so that a user's edit still stops the undo. A
    // record without a stored revision keeps its old one too, and `assertUnchanged` decides about
    // it.
    const stored = isTextFile(file) ? null : await revisions.ofFile(work, file.path);
    return stored ? { ...file, expectedContentRevision: stored } : file;
  });
}

/**
 * Checks files to be deleted as well as those to be rewritten, and stops at the first that doesn't
 * match.
 */
async function assertUnchanged(
  { revisions }: IntentBuilderOptions,
  work: Work,
  { fileWrites, fileDeletes }: FileChanges,
): Promise<void> {
  for (const { path, expectedContentRevision } of [...fileWrites, ...fileDeletes]) {
    if (!(await revisions.fileMatches(work, path, expectedContentRevision))) {
      throw notUndoable("changed");
    }
  }
}

function nothingToUndo(): QuillmereError {
  return new QuillmereError("configuration", "这项修改没有可用的撤销记录。");
}

type NovelUndoObstacle = UndoObstacle | "recorded";

/**
 * Keyed by the whole union, so an obstacle without a message doesn't compile.
 */
const OBSTACLES: Readonly<Record<NovelUndoObstacle, string>> = {
  changed: "目标内容在保存后已变化，无法撤销；已保留当前内容。",
  needed: "后来的修改还用到它，无法单独撤销；请先撤回那些修改。",
  recorded:
    "后来又保存了连续性记录，要先撤销那次记录：请在它的卡片上点“撤销修改”，有多次时从最新的一次开始。",
};

function notUndoable(obstacle: NovelUndoObstacle): QuillmereError {
  return new QuillmereError("storage", OBSTACLES[obstacle]);
}
