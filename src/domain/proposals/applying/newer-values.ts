import type { BookProjectManifest } from "@/domain/books/manifest";
import { byId } from "@/domain/core/lists/by-id";
import { cutText } from "@/domain/core/text/cut-text";
import { mergeChange } from "@/domain/core/text/merge-change";
import { oneLine } from "@/domain/core/text/one-line";
import { changeEach, withValues } from "@/domain/novels/changes/kept-parts";
import { findLongObject, withLongObjectValues } from "@/domain/novels/index-records/objects";
import {
  type DurableLongOperationBatch,
  longProposalIndexViews,
} from "@/domain/proposals/batches/durable-batch";
import type { LongWorkspaceOperationBatch } from "@/domain/proposals/batches/operation-batch";
import type { BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";

// Re-basing lets the proposal's values win in the manifest or the index. Here they meet those that the
// author has changed since: texts are merged by their lines, and a title or the like is a collision.

interface MergedValues<Batch> {
  readonly batch: Batch;
  /** Whether the author has to see what would be replaced. */
  readonly collides: boolean;
  /** Tells of the values that the card's previews don't show; may be empty. */
  readonly explanation: string;
}

/** Merges a stored batch's values with those of today, which `batch` is based on. */
export function mergeNewerBookValues(
  stored: BookWorkspaceOperationBatch,
  batch: BookWorkspaceOperationBatch,
): MergedValues<BookWorkspaceOperationBatch> {
  const before = byId(namedObjects(stored.baseManifest));
  const now = byId(namedObjects(batch.baseManifest));
  const merges = new Map(
    namedObjects(stored.resultManifest).map((after) => [
      after.id,
      mergeValues(before.get(after.id), after, now.get(after.id)),
    ]),
  );
  const plotStages = changeEach(batch.resultManifest.plotStages, (stage) =>
    withValues(stage, merges.get(stage.id)?.values ?? {}),
  );
  return {
    batch: { ...batch, resultManifest: { ...batch.resultManifest, plotStages } },
    ...outcomeOf([...merges.values()].flatMap(({ collisions }) => collisions)),
  };
}

function namedObjects({ plotStages, characterStructure, draft }: BookProjectManifest) {
  const characters = characterStructure.format === "list" ? characterStructure.items : [];
  return [...plotStages, ...characters, ...draft.sections];
}

/** The same for a novel. */
export function mergeNewerLongValues(
  stored: DurableLongOperationBatch,
  batch: LongWorkspaceOperationBatch,
): MergedValues<LongWorkspaceOperationBatch> {
  const { base, result } = longProposalIndexViews(stored);
  const collisions: Collision[] = [];
  let { resultIndex } = batch;
  for (const operation of batch.operations) {
    if (operation.kind !== "edit") continue;
    const { kind, id } = operation.target;
    if (kind === "character_overview" || kind === "book_line") continue;
    const merged = mergeValues(
      findLongObject(base, kind, id),
      findLongObject(result, kind, id),
      findLongObject(batch.baseIndex, kind, id),
    );
    resultIndex = withLongObjectValues(resultIndex, kind, id, merged.values);
    collisions.push(...merged.collisions);
  }
  const typeTitle = (id: string) => byId(resultIndex.characterTypes).get(id)?.title ?? id;
  const readable = collisions.map((one) =>
    one.field === "group"
      ? { ...one, newer: typeTitle(one.newer), next: typeTitle(one.next) }
      : one,
  );
  return { batch: { ...batch, resultIndex }, ...outcomeOf(readable) };
}

type Fields = Readonly<Record<string, unknown>>;

interface Collision {
  readonly field: string;
  readonly newer: string;
  readonly next: string;
}

/** The other fields hold one value, and only one side's can stay. */
const TEXT_FIELDS: ReadonlySet<string> = new Set([
  "description",
  "summary",
  "note",
  "writingPrompt",
  "coreQuestion",
  "hiddenTruth",
  "expectedReaderEffect",
]);

/** The values of one object that both sides have changed. Numbers are orders, which have been merged. */
function mergeValues(before: Fields = {}, after: Fields = {}, now: Fields = {}) {
  const values: Record<string, string> = {};
  const collisions: Collision[] = [];
  for (const [field, wanted] of Object.entries(after)) {
    const [planned, newer] = [before[field], now[field]];
    if (typeof wanted !== "string" || typeof planned !== "string" || typeof newer !== "string")
      continue;
    if (new Set([planned, wanted, newer]).size < 3 || field === "updatedAt") continue;
    const merged = TEXT_FIELDS.has(field)
      ? mergeChange(planned, wanted, newer)
      : { text: wanted, collides: true };
    values[field] = merged.text;
    if (merged.collides) collisions.push({ field, newer, next: merged.text });
  }
  return { values, collisions };
}

/** The previews show an index record with all its fields, but nothing of other objects than their texts. */
const EXPLAINED_FIELDS: Readonly<Record<string, string>> = {
  title: "标题",
  name: "姓名",
  group: "类型",
  description: "说明",
};

function outcomeOf(collisions: readonly Collision[]) {
  const shown = (text: string) => cutText(oneLine(text), 800);
  const sentences = collisions.flatMap(({ field, newer, next }) => {
    const label = EXPLAINED_FIELDS[field];
    return label ? [`现在的${label}“${shown(newer)}”将改为“${shown(next)}”。`] : [];
  });
  return { collides: collisions.length > 0, explanation: cutText(sentences.join(""), 2000) };
}
