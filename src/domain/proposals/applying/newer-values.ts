import { titledBookObjects } from "@/domain/books/objects";
import { byId } from "@/domain/core/lists/by-id";
import { mergeChange } from "@/domain/core/text/merge/change";
import { anyCollision, type Collision } from "@/domain/core/text/merge/collision";
import { changeEach, withValues } from "@/domain/novels/changes/kept-parts";
import { findLongObject, withLongObjectValues } from "@/domain/novels/index-records/objects";
import {
  type DurableLongOperationBatch,
  longProposalIndexViews,
} from "@/domain/proposals/batches/durable-batch";
import type { LongWorkspaceOperationBatch } from "@/domain/proposals/batches/operation-batch";
import type { BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";

// Re-basing lets the proposal's values win in the manifest or the index. Here they meet those that the
// author has changed since: texts are merged sentence by sentence, and a title or the like is a collision.

interface MergedValues<Batch> extends Collision {
  readonly batch: Batch;
}

/** Merges a stored batch's values with those of today, which `batch` is based on. */
export function mergeNewerBookValues(
  stored: BookWorkspaceOperationBatch,
  batch: BookWorkspaceOperationBatch,
): MergedValues<BookWorkspaceOperationBatch> {
  const before = byId(titledBookObjects(stored.baseManifest));
  const now = byId(titledBookObjects(batch.baseManifest));
  const merges = new Map(
    titledBookObjects(stored.resultManifest).map((after) => [
      after.id,
      mergeValues(before.get(after.id), after, now.get(after.id)),
    ]),
  );
  const plotStages = changeEach(batch.resultManifest.plotStages, (stage) =>
    withValues(stage, merges.get(stage.id)?.values ?? {}),
  );
  return {
    batch: { ...batch, resultManifest: { ...batch.resultManifest, plotStages } },
    ...anyCollision([...merges.values()]),
  };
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
    collisions.push(merged);
  }
  return { batch: { ...batch, resultIndex }, ...anyCollision(collisions) };
}

type Fields = Readonly<Record<string, unknown>>;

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
    // Older novels lack some texts, which read as empty.
    const [planned = "", newer = ""] = [before[field], now[field]];
    if (typeof wanted !== "string" || typeof planned !== "string" || typeof newer !== "string")
      continue;
    if (new Set([planned, wanted, newer]).size < 3 || field === "updatedAt") continue;
    const merged = TEXT_FIELDS.has(field)
      ? mergeChange(planned, wanted, newer)
      : { text: wanted, collides: true, replaces: true };
    values[field] = merged.text;
    collisions.push(merged);
  }
  return { values, ...anyCollision(collisions) };
}
