import * as v from "valibot";
import { parse, type RecordOf } from "@/domain/core/schema";
import { EMPTY_LONG_CONTINUITY_PROJECTION } from "@/domain/novels/ledger/continuity";
import {
  LongPlotIndexSchema,
  type LongWorkspaceIndex,
  LongWorkspaceIndexSnapshotObjectSchema,
} from "@/domain/novels/long-index";
import { DEFAULT_LONG_WORKSPACE_FEATURE_SETTINGS } from "@/domain/novels/worldbuilding";
import { type FragmentContext, longFragmentContext } from "./fragment-context";
import type { LongTarget } from "./novel-targets";

const { entries: index } = LongWorkspaceIndexSnapshotObjectSchema;
const { entries: plot } = LongPlotIndexSchema;
const { entries: ledger } = index.ledger;

/** A sparse copy of an index. Its entries are whole, but most of them are missing. */
export const longIndexFragmentSchema = v.strictObject({
  schemaVersion: index.schemaVersion,
  bookId: index.bookId,
  updatedAt: index.updatedAt,
  bookLine: index.bookLine,
  writeReceipts: partOf(index.writeReceipts.wrapped),
  featureSettings: v.exactOptional(index.featureSettings.wrapped),
  worldbuilding: partOf(index.worldbuilding),
  characterOverview: index.characterOverview,
  characterTypes: partOf(index.characterTypes.wrapped),
  characters: partOf(index.characters),
  characterFiles: partOf(index.characterFiles),
  plot: v.exactOptional(
    v.strictObject({
      volumes: partOf(plot.volumes),
      arcs: partOf(plot.arcs),
      chapterCards: partOf(plot.chapterCards),
      storyEvents: partOf(plot.storyEvents),
      storyPlots: partOf(plot.storyPlots.wrapped),
      eventConnections: partOf(plot.eventConnections),
      narrativePlacements: partOf(plot.narrativePlacements),
      foreshadowing: partOf(plot.foreshadowing),
    }),
  ),
  chapters: partOf(index.chapters),
  ledger: v.strictObject({
    committedThroughChapterId: ledger.committedThroughChapterId,
    commits: partOf(ledger.commits),
    projection: v.exactOptional(ledger.projection.wrapped),
  }),
});
export type LongIndexFragment = RecordOf<typeof longIndexFragmentSchema>;

/** A plain schema: the memoized one of whole lists would gain nothing here. */
function partOf<const S extends v.GenericSchema>({
  item,
  pipe: [, limit],
}: {
  readonly item: S;
  readonly pipe: readonly [unknown, v.MaxLengthAction<v.InferOutput<S>[], number, undefined>];
}) {
  return v.exactOptional(v.pipe(v.array(item), limit));
}

export interface LongIndexFragments {
  readonly before: LongIndexFragment;
  readonly after: LongIndexFragment;
}

/**
 * Extracts what differs between two indexes, with the context needed to find, show and place it.
 * Replaying the pair on either index gives the other. Parts with the same identity in both are
 * skipped.
 */
export function longIndexFragments(
  base: LongWorkspaceIndex,
  result: LongWorkspaceIndex,
  targets: readonly LongTarget[],
  neighbours?: FragmentContext,
): LongIndexFragments {
  const context = longFragmentContext([base, result], targets, neighbours);
  const [before, after] = sparseObjects([base, result], "", context);
  return {
    before: parse(longIndexFragmentSchema, before),
    after: parse(longIndexFragmentSchema, after),
  };
}

/** One value before and after the change. */
type Sides<T> = readonly [before: T, after: T];
type Fields = Readonly<Record<string, unknown>>;

const ALWAYS_CARRIED: ReadonlySet<string> = new Set([
  "schemaVersion",
  "bookId",
  "updatedAt",
  "bookLine",
  "characterOverview",
  "ledger",
  "ledger.committedThroughChapterId",
]);

function sparseObjects(
  [before, after]: Sides<Fields>,
  path: string,
  context: FragmentContext,
): Sides<Fields> {
  const sparseBefore: Record<string, unknown> = {};
  const sparseAfter: Record<string, unknown> = {};
  for (const field of new Set([...Object.keys(before), ...Object.keys(after)])) {
    if (!(field in after)) {
      sparseBefore[field] = before[field];
    } else if (!(field in before)) {
      sparseAfter[field] = after[field];
    } else {
      const fieldPath = path === "" ? field : `${path}.${field}`;
      const sides = sparseField([before[field], after[field]], fieldPath, context);
      if (sides) [sparseBefore[field], sparseAfter[field]] = sides;
    }
  }
  return [sparseBefore, sparseAfter];
}

/** Gives nothing for a field that both fragments can do without. */
function sparseField(
  sides: Sides<unknown>,
  path: string,
  context: FragmentContext,
): Sides<unknown> | undefined {
  const [before, after] = sides;
  const always = ALWAYS_CARRIED.has(path);
  if ((path === "plot" || path === "ledger") && isFields(before) && isFields(after)) {
    const sparse = sparseObjects([before, after], path, context);
    return always || sparse.some((side) => Object.keys(side).length > 0) ? sparse : undefined;
  }
  if (isList(before) && isList(after)) {
    const sparse = sparseLists([before, after], path, context.get(path) ?? []);
    return sparse.some((side) => side.length > 0) ? sparse : undefined;
  }
  return always || !isSame(before, after) ? sides : undefined;
}

function sparseLists(
  [before, after]: Sides<readonly Fields[]>,
  path: string,
  context: Iterable<string>,
): Sides<readonly Fields[]> {
  const idField = ID_FIELDS[path] ?? "id";
  const [stretchBefore, stretchAfter] = changedStretch(before, after);
  const carried = new Set<unknown>([
    ...context,
    ...changedIds(stretchBefore, stretchAfter, idField),
    ...changedIds(stretchAfter, stretchBefore, idField),
  ]);
  if (carried.size === 0) return [[], []];
  const isCarried = (entry: Fields) => carried.has(entry[idField]);
  return [before.filter(isCarried), after.filter(isCarried)];
}

const ID_FIELDS: Readonly<Record<string, string>> = {
  chapters: "chapterCardId",
  characterFiles: "characterId",
};

/** Trims the identical entries at both ends, except for the one before the first difference. */
function changedStretch<T>(before: readonly T[], after: readonly T[]): Sides<readonly T[]> {
  const shorter = Math.min(before.length, after.length);
  let same = 0;
  while (same < shorter && before[same] === after[same]) same += 1;
  let sameAtEnd = 0;
  while (
    sameAtEnd < shorter - same &&
    before[before.length - 1 - sameAtEnd] === after[after.length - 1 - sameAtEnd]
  ) {
    sameAtEnd += 1;
  }
  const start = Math.max(0, same - 1);
  return [
    before.slice(start, before.length - sameAtEnd),
    after.slice(start, after.length - sameAtEnd),
  ];
}

/** The entries that the other list has in another form or lacks. */
function changedIds(
  entries: readonly Fields[],
  others: readonly Fields[],
  idField: string,
): unknown[] {
  const othersById = new Map(others.map((entry) => [entry[idField], entry]));
  return entries.flatMap((entry, i) => {
    const id = entry[idField];
    const other = othersById.get(id);
    if (other) return isSame(entry, other) ? [] : [id];
    // An added entry, or one that an undo restores, needs its predecessor to be placed.
    return entries.slice(Math.max(0, i - 1), i + 1).map((one) => one[idField]);
  });
}

function isSame(before: unknown, after: unknown): boolean {
  return before === after || JSON.stringify(before) === JSON.stringify(after);
}

function isFields(value: unknown): value is Fields {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Every list of an index, of its plot and of its ledger holds entries with ids. */
function isList(value: unknown): value is readonly Fields[] {
  return Array.isArray(value);
}

/** A fragment in the shape of a whole index, for lookups only. */
export function longIndexFragmentView(fragment: LongIndexFragment): LongWorkspaceIndex {
  const { plot, ledger } = fragment;
  return {
    ...fragment,
    featureSettings: fragment.featureSettings ?? DEFAULT_LONG_WORKSPACE_FEATURE_SETTINGS,
    worldbuilding: fragment.worldbuilding ?? [],
    characterTypes: fragment.characterTypes ?? [],
    characters: fragment.characters ?? [],
    characterFiles: fragment.characterFiles ?? [],
    plot: {
      volumes: [],
      arcs: [],
      chapterCards: [],
      storyEvents: [],
      storyPlots: [],
      eventConnections: [],
      narrativePlacements: [],
      foreshadowing: [],
      ...plot,
    },
    chapters: fragment.chapters ?? [],
    ledger: { commits: [], projection: EMPTY_LONG_CONTINUITY_PROJECTION, ...ledger },
  };
}
