/*
 * Changes the structure of a walk's works at random: a book's plot or characters, a novel's index,
 * or the order of a draft. A mutating step picks a work, loads its structure, lists the mutations
 * that fit what it found, and lets one helper draw and send one of them with the loaded revision.
 * Deletions take a separate path, because the walker must note the doomed words before they go.
 * Reordering needs neither a load nor a draw. A step with nothing to work on returns quietly.
 */
import type { Outcome } from "@/application/outcome";
import type { BookCharacterStructureMutation } from "@/domain/books/character-mutations";
import type { BookPlotStructureMutation } from "@/domain/books/plot-mutations";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { LongStructureMutation } from "@/domain/novels/changes/structure-mutations";
import { editableSelections } from "@/storage/workspace/session-recovery";
import type { WalkAction, Walker } from "./walker";

export const STRUCTURE_ACTIONS: Readonly<Record<string, WalkAction>> = {
  "change a book's plot": { weight: 3, run: changePlot },
  "change a book's characters": { weight: 4, run: changeCharacters },
  "change a novel's structure": { weight: 5, run: changeNovel },
  "reorder a draft": { weight: 1, run: reorderDraft },
};

/** A mutation, and which documents it deletes. */
type Choice<Mutation> = readonly [Mutation, isDeleted?: (documentId: string) => boolean];

async function changePlot(walker: Walker): Promise<void> {
  // Without a matching work, the empty object leaves `workspaceType` undefined, so the next line
  // returns before the default `projectId` is used.
  const { projectId = "", workspaceType } = walker.pickWork(isBook) ?? {};
  if (!workspaceType || workspaceType === "long") return;
  const plot = await loaded(
    walker,
    walker.app.loadWorkspacePlotStructure(projectId, workspaceType),
  );
  // A failed load and a plot without enabled stages both end here without a stage, and then not
  // even the create is tried.
  const stage = walker.dice.pick(plot?.stages.filter(({ enabled }) => enabled) ?? []);
  if (!plot || !stage) return;
  const texts = { title: walker.newTitle(), description: "转折" };
  await applyOne<BookPlotStructureMutation>(
    walker,
    projectId,
    [
      [{ type: "create", ...texts }],
      [{ type: "update", stageId: stage.id, ...texts }],
      [{ type: "delete", stageId: stage.id }, (id) => id === stage.documentId],
    ],
    (mutation) =>
      walker.app.mutateWorkspacePlotStructure(projectId, workspaceType, plot.revision, mutation),
  );
}

async function changeCharacters(walker: Walker): Promise<void> {
  const { projectId = "", workspaceType } = walker.pickWork(isBook) ?? {};
  if (!workspaceType || workspaceType === "long") return;
  const characters = await loaded(
    walker,
    walker.app.loadWorkspaceCharacterStructure(projectId, workspaceType),
  );
  if (!characters) return;
  const { structure, revision } = characters;
  // The format can be switched either way, so the list is never empty. A text structure offers one
  // choice, a list without items two, a list with items three.
  const choices: Choice<BookCharacterStructureMutation>[] = [
    [{ type: "set-format", format: structure.format === "text" ? "list" : "text" }],
  ];
  if (structure.format === "list") {
    choices.push([{ type: "create-item", title: walker.newTitle() }]);
    const item = walker.dice.pick(structure.items);
    if (item) {
      // The mutation names the item, but the predicate compares document ids, since that is what
      // the walker's places carry.
      choices.push([{ type: "delete-item", itemId: item.id }, (id) => id === item.documentId]);
    }
  }
  await applyOne(walker, projectId, choices, (mutation) =>
    walker.app.mutateWorkspaceCharacterStructure(projectId, workspaceType, revision, mutation),
  );
}

async function changeNovel(walker: Walker): Promise<void> {
  const novel = walker.pickWork((work) => !isBook(work));
  if (!novel) return;
  const { projectId } = novel;
  const structure = await loaded(walker, walker.app.loadWorkspaceLongStructure(projectId));
  if (!structure) return;
  const title = walker.newTitle();
  const choices: Choice<LongStructureMutation>[] = [
    [{ type: "create-worldbuilding", title, format: "text" }],
  ];
  // Only the first category is changed or deleted; a novel without one still has the create to
  // draw.
  const category = structure.worldbuilding[0];
  if (category) {
    const categoryId = category.id;
    const format = category.format === "text" ? "list" : "text";
    // The category is matched to its tree nodes by title. The document ids are gathered now,
    // because the predicate is asked before the deletion runs.
    const itsNodes = nodesOf(novel).filter(({ label }) => label === category.title);
    const itsDocuments = [...editableSelections(itsNodes)].map(({ documentId }) => documentId);
    choices.push(
      [{ type: "update-worldbuilding", categoryId, title, format }],
      [{ type: "delete-worldbuilding", categoryId }, (id) => itsDocuments.includes(id)],
    );
  }
  const chapter = walker.dice.pick(structure.chapterCards);
  if (chapter) {
    const { id: chapterCardId, title: expectedTitle, primaryArcId } = chapter;
    // The title and arc as loaded go along as expectations. An update then sets a new title and
    // keeps the arc; a delete counts every document whose id contains the card's id.
    const seen = { chapterCardId, expectedTitle, expectedPrimaryArcId: primaryArcId };
    choices.push(
      [{ type: "update-chapter", ...seen, title, primaryArcId }],
      [{ type: "delete-chapter", ...seen }, (id) => id.includes(chapterCardId)],
    );
  }
  await applyOne(walker, projectId, choices, (mutation) =>
    walker.app.mutateWorkspaceLongStructure(projectId, structure.revision, mutation),
  );
}

async function reorderDraft(walker: Walker): Promise<void> {
  const work = walker.pickWork();
  const list = work && nodesOf(work).find(({ reorderableChildren }) => reorderableChildren);
  if (!list) return;
  // Children without a document drop out: for a, none, c the expected order is a, c and the
  // requested one c, a. `reverse` works in place, so it gets a copy and the expected order
  // survives.
  const expectedDocumentIds = list.children.flatMap(({ document }) => document?.documentId ?? []);
  const request = { expectedDocumentIds, documentIds: [...expectedDocumentIds].reverse() };
  await walker.unlessKilled(
    walker.app.reorderWorkspaceDocuments(list.projectId, list.workspaceType, request),
  );
}

/**
 * Draws one choice and sends it. A choice without a predicate needs only the guard against a kill.
 * One with a predicate goes through `deleting`, which collects the words found nowhere else first,
 * and marks them deleted only if the outcome is done.
 */
async function applyOne<Mutation>(
  walker: Walker,
  projectId: string,
  choices: readonly Choice<Mutation>[],
  mutate: (mutation: Mutation) => Promise<Outcome<unknown>>,
): Promise<void> {
  const [mutation, isDeleted] = walker.dice.pick(choices) ?? [];
  if (mutation === undefined) return;
  if (isDeleted === undefined) {
    await walker.unlessKilled(mutate(mutation));
    return;
  }
  // The project is checked as well as the id, so a like-named document in another work does not
  // count as doomed.
  await walker.deleting(
    (place) => place.projectId === projectId && isDeleted(place.id),
    () => mutate(mutation),
  );
}

/**
 * Gives undefined both when the device dies while loading and when the outcome is anything but
 * done, so callers need a single check.
 */
async function loaded<T>(walker: Walker, loading: Promise<Outcome<T>>): Promise<T | undefined> {
  const outcome = await walker.unlessKilled(loading);
  return outcome?.status === "done" ? outcome.value : undefined;
}

function isBook({ workspaceType }: WorkspaceTreeNode): boolean {
  return workspaceType !== "long";
}

/**
 * The node comes first, then each child with its whole subtree: a with children b and d, where b
 * holds c, gives a, b, c, d.
 */
function nodesOf(node: WorkspaceTreeNode): readonly WorkspaceTreeNode[] {
  return [node, ...node.children.flatMap(nodesOf)];
}
