/*
 * Turns one requested change to a book's plot stages, or to the order of its draft, into a new
 * manifest. The revision check comes first. A draft reorder then goes to its own helper, while a
 * stage edit works on a plan of sorted stages plus the document list and builds new arrays instead
 * of changing those of the manifest. Stages and documents travel together because a stage finds
 * its document by id. A refused edit throws before a result exists, so nothing is half applied.
 */
import { QuillmereError } from "@/domain/core/app-error";
import {
  inOrder,
  type MoveDirection,
  moved,
  type ReorderRequest,
} from "@/domain/core/lists/in-order";
import type { BookType, WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import { reorderBookDraft } from "./draft-order";
import { checkedTitle, newDocument, numbered, refusal, revisedBook, withDocument } from "./edits";
import {
  type BookPlotStage,
  type BookProjectManifest,
  MAX_BOOK_PLOT_STAGES,
  PLOT_STAGE_DESCRIPTION_MAX_LENGTH,
} from "./manifest";

/** What the author edits when they work on the plot stages of a book. */
export interface BookPlotStructureSnapshot {
  readonly projectId: string;
  readonly workspaceType: BookType;
  readonly revision: number;
  readonly stages: readonly BookPlotStage[];
}

type StageMutation =
  | { readonly type: "create"; readonly title: string; readonly description: string }
  | {
      readonly type: "update";
      readonly stageId: string;
      readonly title: string;
      readonly description: string;
    }
  | { readonly type: "set-enabled"; readonly stageId: string; readonly enabled: boolean }
  | { readonly type: "move"; readonly stageId: string; readonly direction: MoveDirection }
  | { readonly type: "delete"; readonly stageId: string };

export type BookPlotStructureMutation =
  StageMutation | ({ readonly type: "reorder-draft" } & ReorderRequest);

export interface BookPlotMutationContext {
  readonly now: string;
  /** Fresh ids for a new stage and its document. */
  readonly createIds?: () => { readonly stageId: string; readonly documentId: string };
}

export interface BookPlotMutationResult {
  readonly manifest: BookProjectManifest;
  readonly createdDocument?: WorkspaceDocumentReference;
  readonly deletedDocument?: WorkspaceDocumentReference;
}

/**
 * Carries the revision along so that a later edit can hand it back as `expectedRevision`.
 */
export function toBookPlotStructureSnapshot(
  manifest: BookProjectManifest,
): BookPlotStructureSnapshot {
  return {
    projectId: manifest.id,
    workspaceType: manifest.bookType,
    revision: manifest.revision,
    stages: inOrder(manifest.plotStages),
  };
}

/**
 * Applies one edit of the plot stages or the draft's order; fails when the revision has changed.
 */
export function applyBookPlotStructureMutation(
  manifest: BookProjectManifest,
  expectedRevision: number,
  mutation: BookPlotStructureMutation,
  context: BookPlotMutationContext,
): BookPlotMutationResult {
  // Any difference refuses the edit, a lower number included, and this comes before the branch so
  // that it covers draft reorders too.
  if (manifest.revision !== expectedRevision) {
    throw new QuillmereError("busy", "剧情结构已在其他操作中更新，请刷新后重试。");
  }
  if (mutation.type === "reorder-draft") {
    const draft = reorderBookDraft(manifest, mutation);
    return { manifest: revisedBook(manifest, context.now, { draft }) };
  }
  // Sorting comes first because moving a stage and numbering a new one go by array position, not
  // by the stored `order`.
  const plan = { stages: inOrder(manifest.plotStages), documents: manifest.documents };
  // The rest object holds the created or deleted document if there is one, so an update, switch or
  // move adds neither key to the result.
  const { stages, documents, ...document } = editedPlan(plan, mutation, context);
  // Edits settle only the array order. After the second of stages 1, 2, 3 is deleted, the plan
  // still holds 1 and 3 when it gets here.
  const changes = { plotStages: numbered(stages), documents };
  return { manifest: revisedBook(manifest, context.now, changes), ...document };
}

interface PlotPlan {
  readonly stages: readonly BookPlotStage[];
  readonly documents: readonly WorkspaceDocumentReference[];
  readonly createdDocument?: WorkspaceDocumentReference;
  readonly deletedDocument?: WorkspaceDocumentReference;
}

function editedPlan(
  plan: PlotPlan,
  mutation: StageMutation,
  context: BookPlotMutationContext,
): PlotPlan {
  if (mutation.type === "create") return withNewStage(plan, mutation, context);

  const stage = plan.stages.find(({ id }) => id === mutation.stageId);
  if (!stage) throw refusal("该剧情结构已删除或不存在。");
  // Compares by reference, which works because `stage` was found in this same array.
  const others = plan.stages.filter((other) => other !== stage);
  const changed = (values: Partial<BookPlotStage>) =>
    plan.stages.map((other) => (other === stage ? { ...stage, ...values } : other));

  switch (mutation.type) {
    case "update": {
      // Checked against the other stages only, so saving a stage under its present title is no
      // clash.
      const title = freeTitle(mutation.title, others);
      const description = checkedDescription(mutation.description);
      // The title is stored on both the stage and its document, so both change in one step. The
      // document keeps its id and path.
      const document = { ...documentOf(stage, plan), title };
      return {
        stages: changed({ title, description }),
        documents: withDocument(plan.documents, document),
      };
    }
    case "set-enabled":
      // With A on and B off, switching off A is refused, while switching A on needs no check.
      if (!mutation.enabled && !others.some(({ enabled }) => enabled)) {
        throw refusal("至少需要保留一个启用的剧情结构项。");
      }
      return { ...plan, stages: changed({ enabled: mutation.enabled }) };
    case "move": {
      const stages = moved(plan.stages, stage, mutation.direction);
      if (!stages) throw refusal("该剧情结构已经位于列表边界。");
      return { ...plan, stages };
    }
    case "delete": {
      if (others.length === 0) throw refusal("至少需要保留一个剧情结构项。");
      // Deleting a stage that is already off passes here: with A on and B off, B can go but A
      // cannot.
      if (!others.some(({ enabled }) => enabled) && stage.enabled) {
        throw refusal("请先启用其他剧情结构，再删除当前项。");
      }
      const deletedDocument = documentOf(stage, plan);
      // `documentOf` returns an element of this very array, so the reference comparison drops
      // exactly that one.
      const documents = plan.documents.filter((document) => document !== deletedDocument);
      return { stages: others, documents, deletedDocument };
    }
  }
}

function withNewStage(
  { stages, documents }: PlotPlan,
  { title: wantedTitle, description }: StageMutation & { readonly type: "create" },
  { now, createIds }: BookPlotMutationContext,
): PlotPlan {
  // Refuses at the cap before `createIds` is called, so no ids are drawn for a stage that cannot
  // be added.
  if (stages.length >= MAX_BOOK_PLOT_STAGES) {
    throw refusal(`剧情结构最多支持 ${MAX_BOOK_PLOT_STAGES} 项。`);
  }
  const title = freeTitle(wantedTitle, stages);
  // A plain error, not a refusal: the ids are the caller's to supply, and only this kind of edit
  // needs them.
  if (!createIds) throw new Error("Creating a plot stage requires stable ids.");
  const { stageId, documentId } = createIds();
  const stage: BookPlotStage = {
    id: stageId,
    title,
    description: checkedDescription(description),
    enabled: true,
    order: stages.length + 1,
    documentId,
  };
  const createdDocument = newDocument(documentId, title, `stages/${stageId}.md`, now);
  return {
    stages: [...stages, stage],
    documents: [...documents, createdDocument],
    createdDocument,
  };
}

/**
 * Compares the title that `checkedTitle` returns, not the raw input. The match is exact, so titles
 * that differ in case count as different.
 */
function freeTitle(wanted: string, others: readonly BookPlotStage[]): string {
  const title = checkedTitle(wanted, "剧情结构名称不能为空，且最多 256 字。");
  if (others.some((other) => other.title === title)) {
    throw refusal(`剧情结构“${title}”已经存在。`);
  }
  return title;
}

/**
 * Trims before measuring, so outer whitespace does not use up the limit, which is in UTF-16 units.
 * An empty description is allowed.
 */
function checkedDescription(wanted: string): string {
  const description = wanted.trim();
  if (description.length > PLOT_STAGE_DESCRIPTION_MAX_LENGTH) {
    throw refusal(`剧情结构说明最多 ${PLOT_STAGE_DESCRIPTION_MAX_LENGTH} 字。`);
  }
  return description;
}

/**
 * Throws a plain error because a stage without its document is a broken manifest, not a choice the
 * author can correct.
 */
function documentOf({ documentId }: BookPlotStage, { documents }: PlotPlan) {
  const document = documents.find(({ id }) => id === documentId);
  if (!document) throw new Error("Plot stage document is missing from the manifest.");
  return document;
}
