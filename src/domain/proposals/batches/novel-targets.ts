/*
 * Narrows agent targets to those of long-form novels and answers whether an index holds such a
 * target. `targetsIn` closes over one index and fills its id tables as they are asked for, so
 * repeated tests share the work. The index must stay unchanged while its test is in use, because a
 * filled table is not refreshed.
 */
import * as v from "valibot";
import { type WritingAgentTarget, writingAgentTargetSchema } from "@/domain/agent/targets";
import { once } from "@/domain/core/once";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";

/** One object of a novel, or one document of it. */
export type LongTarget = Extract<WritingAgentTarget, { readonly workspaceType: "long" }>;

export const longTargetSchema = v.pipe(
  writingAgentTargetSchema,
  v.guard(isLongTarget, "Expected a long-form target."),
);

function isLongTarget(target: WritingAgentTarget): target is LongTarget {
  return target.workspaceType === "long";
}

/** Returns a test of whether an index has a target. Each kind's table is built on first use. */
export function targetsIn(index: LongWorkspaceIndex): (target: LongTarget) => boolean {
  const tables = new Map<LongTarget["kind"], ReadonlySet<string>>();
  // Inside this function the name hides the module-level `idsOf`, which the entries of
  // `IDS_BY_KIND` call.
  const idsOf = (kind: LongTarget["kind"]) => {
    const ids = tables.get(kind) ?? new Set(IDS_BY_KIND[kind](index));
    tables.set(kind, ids);
    return ids;
  };
  const filesByChapter = once(
    () => new Map(index.chapters.map((files) => [files.chapterCardId, files])),
  );

  return (target) => {
    // A chapter's card alone does not give it this document: the chapter's files must have
    // `worldReveals` set.
    if (target.kind === "chapter" && target.document === "world_reveals") {
      return Boolean(filesByChapter().get(target.id)?.worldReveals);
    }
    if (!idsOf(target.kind).has(target.id)) return false;
    // With a `chapterId` the target is a character's record in that chapter, so knowing the
    // character is not enough. A chapter without files counts as having no such records.
    if (target.kind !== "character" || target.chapterId === undefined) return true;
    const continuity = filesByChapter().get(target.chapterId)?.characterContinuity ?? [];
    return continuity.some(({ characterId }) => characterId === target.id);
  };
}

/**
 * The `Record` type makes a new target kind a type error until it gets an entry here.
 */
const IDS_BY_KIND: Record<LongTarget["kind"], (index: LongWorkspaceIndex) => readonly string[]> = {
  worldbuilding: ({ worldbuilding }) => idsOf(worldbuilding),
  worldbuilding_item: ({ worldbuilding }) =>
    worldbuilding.flatMap((category) => (category.format === "list" ? idsOf(category.items) : [])),
  character_overview: () => ["character_overview"],
  character: ({ characters }) => idsOf(characters),
  book_line: () => ["book_line"],
  volume: ({ plot }) => idsOf(plot.volumes),
  arc: ({ plot }) => idsOf(plot.arcs),
  story_plot: ({ plot }) => idsOf(plot.storyPlots),
  chapter: ({ plot }) => idsOf(plot.chapterCards),
  event: ({ plot }) => idsOf(plot.storyEvents),
  connection: ({ plot }) => idsOf(plot.eventConnections),
  placement: ({ plot }) => idsOf(plot.narrativePlacements),
  foreshadow: ({ plot }) => idsOf(plot.foreshadowing),
  beat: ({ plot }) => plot.foreshadowing.flatMap(({ beats }) => idsOf(beats)),
};

function idsOf(entries: readonly { readonly id: string }[]): string[] {
  return entries.map(({ id }) => id);
}
