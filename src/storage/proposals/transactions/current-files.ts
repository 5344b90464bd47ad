/*
 * Turns a planned proposal into file writes and deletes that fit the files as they are at this
 * moment, each tied to the revision it was worked out from. A document whose file has moved on
 * since the proposal's base revision is worked out again from the present text, while records go
 * out as new files. A text file that changed before its removal is still deleted, but it also
 * comes back as a newer removal and counts towards the collision of the whole result.
 */
import type { AgentBaseRevision, AgentRevision, ContentRevision } from "@/domain/agent/revisions";
import { anyCollision, type Collision, NO_COLLISION } from "@/domain/core/text/merge/collision";
import {
  type CurrentWrite,
  currentWrite,
  removalOf,
} from "@/domain/proposals/applying/current-writes";
import type { FilePlan, PlannedDocument } from "@/domain/proposals/applying/file-plan";
import {
  isTextFile,
  removedTextLane,
  type WorkFile,
} from "@/domain/proposals/applying/removed-texts";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import type { IntentFileDelete, IntentFileWrite } from "@/domain/proposals/intent";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { assertFileCountFits, fileWrite, type IntentBuilderOptions } from "./intent-files";
import { type Work, workFilePath } from "./work-files";

/** What a proposal does to the files as they are now. */
export interface CurrentFiles<Write> extends Collision {
  readonly fileWrites: readonly IntentFileWrite[];
  readonly fileDeletes: readonly IntentFileDelete[];
  readonly documentWrites: readonly Write[];
  /** Of texts that the author has typed since the proposal was staged. */
  readonly newerRemovals: readonly NewerRemoval[];
}

interface NewerRemoval {
  readonly base: AgentBaseRevision;
  readonly write: AgentProposalDocumentWrite;
}

export async function currentFiles<Write extends AgentProposalDocumentWrite>(
  options: IntentBuilderOptions,
  proposal: AgentProposal,
  { documents, records, removedFiles }: FilePlan<Write>,
  later: readonly AgentProposal[],
): Promise<CurrentFiles<Write>> {
  // Checked before the first read, so a plan that is too large fails without touching the backend.
  assertFileCountFits(documents.length + records.length + removedFiles.length);
  const written = await mapConcurrently(documents, (document) =>
    currentDocument(options, proposal, document, later),
  );
  // Revisions that the proposal was based on, by lane. A removed file whose lane is missing here
  // gets `undefined`, so its text, unless empty, counts as newer.
  const seen = new Map(proposal.baseRevisions.map((base) => [base.targetLane, base.revision]));
  const removed = await mapConcurrently(removedFiles, (file) =>
    currentRemoval(options, proposal, file, seen.get(removedTextLane(file))),
  );
  const newerRemovals = removed.flatMap(({ newer }) => newer ?? []);
  // Records expect `null`, meaning that no file may be there yet. A newer removal adds a collision
  // of its own, even where the documents themselves caused none.
  return {
    fileWrites: [
      ...written.map(({ file }) => file),
      ...records.map(({ path, content }) => fileWrite(path, null, content)),
    ],
    fileDeletes: removed.flatMap(({ file }) => file ?? []),
    documentWrites: written.map(({ write }) => write),
    newerRemovals,
    ...anyCollision([...written, ...newerRemovals.map(() => ({ collides: true, replaces: true }))]),
  };
}

async function currentDocument<Write extends AgentProposalDocumentWrite>(
  options: IntentBuilderOptions,
  work: Work,
  { path, write }: PlannedDocument<Write>,
  later: readonly AgentProposal[],
): Promise<CurrentWrite<Write> & { readonly file: IntentFileWrite }> {
  if (write.baseRevision === null) {
    return { write, ...NO_COLLISION, file: fileWrite(path, null, write.finalContent) };
  }
  const revision = await options.revisions.ofFile(work, path);
  // A file that is gone has no newer text to reconcile, so the planned write stands and expects
  // `null`. Contents are read only when the two revision values differ.
  const isUnchanged = revision === null || revision.value === write.baseRevision.value;
  const current = isUnchanged
    ? { write, ...NO_COLLISION }
    : currentWrite(write, await textOf(options, work, path, revision), later);
  // Expects the revision just read and not the proposal's base, because the content was worked out
  // from the present text.
  return { ...current, file: fileWrite(path, revision, current.write.finalContent) };
}

interface CurrentRemoval {
  readonly file?: IntentFileDelete;
  readonly newer?: NewerRemoval;
}

async function currentRemoval(
  options: IntentBuilderOptions,
  proposal: AgentProposal,
  removed: WorkFile,
  seen: AgentRevision | undefined,
): Promise<CurrentRemoval> {
  const revision = await options.revisions.ofFile(proposal, removed.path);
  // An index may name a file that never existed, which must not make its owner undeletable.
  if (revision === null) return {};
  const file = { path: removed.path, expectedContentRevision: revision };
  // Without text there is nothing of the author's to record: a file of 0 characters gives just the
  // delete. One of 12 characters whose lane has no known revision gives the delete and a newer
  // removal.
  const isEmpty = !isTextFile(removed) || revision.characterCount === 0;
  if (isEmpty || seen?.value === revision.value) return { file };
  const text = await textOf(options, proposal, removed.path, revision);
  // The base is the present revision, so it belongs to the same text that `removalOf` receives.
  const base = { targetLane: removedTextLane(removed), revision };
  return { file, newer: { base, write: removalOf(removed, text, proposal) } };
}

async function textOf(
  { backend }: IntentBuilderOptions,
  work: Work,
  path: string,
  revision: ContentRevision,
) {
  return { revision, content: await backend.read(workFilePath(work, path)) };
}
