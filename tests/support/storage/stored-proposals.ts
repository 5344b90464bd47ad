/*
 * Stores the two small works and builds proposals for them directly, without the stager. A test
 * puts the works on a device, starts a store, saves a proposal and decides on it; a further start
 * on the same device acts as a restart and reports what was recovered. Book proposals adapt a
 * ready batch, while novel proposals pass through the real planner. Both get their writes from one
 * builder, so texts, lanes and revisions agree.
 */
import { composeProposals } from "@/application/compose-proposals";
import { revisionForContent } from "@/domain/agent/revisions";
import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";
import { bookFileReferences } from "@/domain/books/manifest";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import { longWorldbuildingItemFileId } from "@/domain/novels/files/long-files";
import { longReference, longWorldbuildingItemContentPath } from "@/domain/novels/files/long-layout";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { removedFilesOf, removedTextLane } from "@/domain/proposals/applying/removed-texts";
import {
  type LongChangeRequest,
  planLongWorkspaceOperationBatchV1,
} from "@/domain/proposals/batches/batch-planning";
import { durableLongOperationBatch } from "@/domain/proposals/batches/durable-batch";
import { applyLongDocumentWriteFacts } from "@/domain/proposals/planning/long/document-facts";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { Platform } from "@/platform/platform";
import {
  proposingReply,
  STAGED_AT,
  sectionEditBatch,
  sectionEditProposal,
} from "../works/proposals";
import { smallBook } from "../works/small-book";
import { smallNovel } from "../works/small-novel";
import { smallNovelManifest } from "../works/small-novel-manifest";
import { novelSeed } from "./novels";
import { appStorageOn } from "./workspace";

export const SMALL_BOOK_ROOT = "catalog-projects/books/book_small";
export const SMALL_NOVEL_ROOT = "catalog-projects/long-books/longbook_small";

/**
 * Must name the same document and path as the small book's manifest, since the book is stored with
 * this as its initial document.
 */
export const FIRST_SECTION = {
  projectId: "book_small",
  workspaceType: "short",
  documentId: "doc_body-1",
  documentPath: "stages/body-1.md",
  title: "第 1 节",
} as const;

export type ProposalStore = Awaited<ReturnType<typeof startProposalStore>>;

/** A start of the app's storage, with the ports of the proposal store. */
export async function startProposalStore(device: Platform) {
  await device.claimWorkspace();
  const storage = appStorageOn(device);
  // Bootstrapping comes before the ports are handed out, so interrupted work is dealt with first;
  // its warnings are reduced to their messages for easy comparison.
  const { recoveryWarnings } = await storage.workspace.bootstrap();
  const warnings = recoveryWarnings.map(({ message }) => message);
  return { ...storage, ...composeProposals(storage), warnings };
}

/** The small book and the small novel, each with the reply of "run_1". Documents hold their ids. */
export async function putSmallWorks(device: Platform): Promise<void> {
  await device.claimWorkspace();
  // No bootstrap here: the works are only written, and startProposalStore is the start that finds
  // them.
  const { books, longProjects } = appStorageOn(device);
  await books.create({
    workspaceType: "short",
    manifest: smallBook(),
    conversation: conversationWithReply(),
    initialDocument: FIRST_SECTION,
    files: new Map(bookFileReferences(smallBook()).map(({ id, path }) => [path, id])),
  });
  // The seed's empty conversation is replaced, since proposals of "run_1" need its reply.
  const novel = novelSeed(smallNovelManifest(), smallNovel());
  await longProjects.create({ ...novel, conversation: conversationWithReply() });
}

export function conversationWithReply() {
  // Drops the generation target and keeps the rest of the reply, which lists no proposals yet.
  const { generationTarget: _, ...reply } = proposingReply([]);
  return { ...createEmptyConversation(STAGED_AT), messages: [reply] };
}

/**
 * Takes the revision from the object given, without loading. After a decision has changed the
 * stored proposal, pass the newer object, or the reservation names an old revision.
 */
export function reservationOf({ id, revision }: AgentProposal) {
  return { proposalId: id, proposalRevision: revision };
}

/** Replaces the text of the small book's first section. */
export function sectionProposal(id: string, before: string, after: string): AgentProposal {
  const batch = sectionEditBatch();
  // The batch's targets are kept and only the texts replaced, so the operations still fit the
  // writes.
  const documentWrites = batch.documentWrites.map(({ target }) =>
    documentWrite(target, before, after),
  );
  // The same writes stand in the batch and in the proposal itself; changing only one would make
  // the two contradict each other.
  const bookOperationBatch = { ...batch, documentWrites };
  return sectionEditProposal({ id, documentWrites, bookOperationBatch });
}

/** Replaces the body of a novel's chapter. */
export function chapterProposal(
  id: string,
  index: LongWorkspaceIndex,
  { chapter, before, after }: { chapter: number; before: string; after: string },
): AgentProposal {
  const target = {
    workspaceType: "long",
    kind: "chapter",
    id: `chapter_${chapter}`,
    document: "body",
  } as const;
  // Only text changes, so the result has the same structure as the index given. The planning below
  // still moves its time and document facts on.
  return novelProposal(id, index, {
    resultIndex: index,
    operations: [{ kind: "edit", target, changedFields: ["content"] }],
    documentWrites: [documentWrite(target, before, after)],
  });
}

/** Deletes the small novel's item "北境" and creates "东岛": one file goes, and one comes. */
export function worldItemSwapProposal(id: string, index: LongWorkspaceIndex): AgentProposal {
  const item = (itemId: string) =>
    ({ workspaceType: "long", kind: "worldbuilding_item", id: itemId }) as const;
  // The new file's reference is built from the same ids as the item, so the path lies in
  // "world_2", the parent named by the creation below.
  const file = longReference(
    longWorldbuildingItemFileId("worlditem_3"),
    longWorldbuildingItemContentPath("world_2", "worlditem_3"),
    STAGED_AT,
  );
  const worldbuilding = index.worldbuilding.map((category) => {
    // Categories in text format have no items and stay as they are.
    if (category.format === "text") return category;
    // Removes by position: "worlditem_1" has to be the first item for this to match the deletion
    // below. Of two items, the second moves up to order 1 and the new one takes order 2. Kept
    // items all get order 1, so the category may hold no more than two beforehand.
    const kept = category.items.slice(1).map((other) => ({ ...other, order: 1 }));
    return { ...category, items: [...kept, { id: "worlditem_3", title: "东岛", order: 2, file }] };
  });
  // The creation writes with null as its former text, since the file does not exist yet.
  const proposal = novelProposal(id, index, {
    resultIndex: { ...index, worldbuilding },
    operations: [
      { kind: "delete", target: item("worlditem_1"), cascadeTargets: [] },
      { kind: "create", target: item("worlditem_3"), parentId: "world_2" },
    ],
    documentWrites: [documentWrite(item("worlditem_3"), null, "岛上有灯塔。")],
  });
  // A deletion has no document write that would carry a base, so the revisions of the removed
  // texts are recorded separately. Stored documents hold their own ids, hence the id stands for
  // the text.
  const baseRevisions = removedFilesOf(proposal).map((removed) => ({
    targetLane: removedTextLane(removed),
    revision: revisionForContent(removed.id),
  }));
  return { ...proposal, baseRevisions };
}

function novelProposal(
  id: string,
  baseIndex: LongWorkspaceIndex,
  change: Pick<LongChangeRequest, "resultIndex" | "operations" | "documentWrites">,
): AgentProposal {
  const { bookId: projectId } = baseIndex;
  // The new time is derived from the base's and the staging time, then used for the index and its
  // document facts alike, so the two agree.
  const updatedAt = nextLongRevision(baseIndex.updatedAt, STAGED_AT);
  const changed = { ...change.resultIndex, updatedAt };
  // The planner gets the index before and after. The latter must already contain the facts of the
  // written documents, so they are applied before planning.
  const batch = planLongWorkspaceOperationBatchV1({
    ...change,
    id: "batch_1",
    projectId,
    baseIndex,
    resultIndex: applyLongDocumentWriteFacts(changed, change.documentWrites, updatedAt),
    summary: "修改",
    createdAt: STAGED_AT,
  });
  // Reuses the common fields of the book proposal, but leaves out its book batch, as a novel
  // carries a long batch instead.
  const { bookOperationBatch: _, ...common } = sectionEditProposal();
  return {
    ...common,
    id,
    projectId,
    workspaceType: "long",
    agentId: "long",
    operations: batch.operations.map((operation) =>
      operation.kind === "create"
        ? { kind: "create", target: operation.target, title: "新建" }
        : operation,
    ),
    documentWrites: batch.documentWrites,
    impactPreview: batch.impactPreview,
    longOperationBatch: durableLongOperationBatch(batch),
  };
}

/**
 * A null before means that the document is new and has no base revision. An empty string means an
 * existing, empty document, whose revision is computed like that of other texts.
 */
export function documentWrite<T extends WritingAgentTarget>(
  target: T,
  before: string | null,
  after: string,
) {
  return {
    target,
    targetLane: agentTargetLane(target),
    title: "正文",
    baseRevision: before === null ? null : revisionForContent(before),
    beforeContent: before,
    finalContent: after,
  };
}
