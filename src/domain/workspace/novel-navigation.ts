import * as v from "valibot";
import {
  wholeNumberSchema,
  workspaceTimestampSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { inOrder } from "@/domain/core/lists/in-order";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { memoizedSchema } from "@/domain/core/schema-fast-path";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import { LongCharacterTypeIdSchema } from "@/domain/novels/characters";
import { LongChapterBodyStatusSchema } from "@/domain/novels/files/long-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";

const countSchema = wholeNumberSchema(0);
const orderSchema = wholeNumberSchema(1);

const sound = new WeakSet<object>();

/** What the drawer shows of a novel without reading its index. */
export const longBookNavigationSummarySchema = memoizedSchema(
  v.pipe(
    v.strictObject({
      schemaVersion: v.literal(1),
      bookId: prefixedWorkspaceIdSchema("longbook"),
      updatedAt: workspaceTimestampSchema,
      counts: v.strictObject({
        worldbuildingCategories: countSchema,
        characters: countSchema,
        volumes: countSchema,
        arcs: countSchema,
        chapterCards: countSchema,
        committedChapters: countSchema,
      }),
      worldbuilding: v.array(
        v.strictObject({
          id: prefixedWorkspaceIdSchema("world"),
          title: workspaceTitleSchema,
          order: orderSchema,
          format: v.picklist(["text", "list"]),
        }),
      ),
      characterTypes: v.array(
        v.strictObject({
          id: LongCharacterTypeIdSchema,
          title: workspaceTitleSchema,
          order: orderSchema,
        }),
      ),
      characters: v.array(
        v.strictObject({
          id: prefixedWorkspaceIdSchema("character"),
          name: workspaceTitleSchema,
          group: LongCharacterTypeIdSchema,
          order: orderSchema,
        }),
      ),
      volumes: v.array(
        v.strictObject({
          id: prefixedWorkspaceIdSchema("volume"),
          title: workspaceTitleSchema,
          order: orderSchema,
        }),
      ),
      arcs: v.array(
        v.strictObject({
          id: prefixedWorkspaceIdSchema("arc"),
          title: workspaceTitleSchema,
          order: orderSchema,
          volumeId: prefixedWorkspaceIdSchema("volume"),
        }),
      ),
      chapterCards: v.array(
        v.strictObject({
          id: prefixedWorkspaceIdSchema("chapter"),
          volumeId: prefixedWorkspaceIdSchema("volume"),
          title: workspaceTitleSchema,
          narrativeOrder: orderSchema,
          bodyStatus: LongChapterBodyStatusSchema,
          committed: v.boolean(),
        }),
      ),
    }),
    rules((summary, report) => {
      reportWrongCounts(summary, report);
      reportRepeatedId(summary, report);
      reportUnknownOwners(summary, report);
    }),
  ),
  sound,
);
export type LongBookNavigationSummary = RecordOf<typeof longBookNavigationSummarySchema>;

export function createLongBookNavigationSummary(
  index: LongWorkspaceIndex,
): LongBookNavigationSummary {
  const { volumes, arcs, chapterCards } = index.plot;
  const files = new Map(index.chapters.map((chapter) => [chapter.chapterCardId, chapter]));
  const summary: LongBookNavigationSummary = {
    schemaVersion: 1,
    bookId: index.bookId,
    updatedAt: index.updatedAt,
    counts: {
      worldbuildingCategories: index.worldbuilding.length,
      characters: index.characters.length,
      volumes: volumes.length,
      arcs: arcs.length,
      chapterCards: chapterCards.length,
      committedChapters: index.chapters.filter(({ commitId }) => commitId !== null).length,
    },
    worldbuilding: inOrder(index.worldbuilding).map(({ id, title, order, format }) => ({
      id,
      title,
      order,
      format,
    })),
    characterTypes: inOrder(index.characterTypes).map(({ id, title, order }) => ({
      id,
      title,
      order,
    })),
    characters: inOrder(index.characters).map(({ id, name, group, order }) => ({
      id,
      name,
      group,
      order,
    })),
    volumes: inOrder(volumes).map(({ id, title, order }) => ({ id, title, order })),
    arcs: inOrder(arcs).map(({ id, title, order, volumeId }) => ({ id, title, order, volumeId })),
    chapterCards: chapterCards
      .toSorted((a, b) => a.narrativeOrder - b.narrativeOrder)
      .map(({ id, volumeId, title, narrativeOrder }) => {
        const { bodyStatus = "empty", commitId = null } = files.get(id) ?? {};
        return { id, volumeId, title, narrativeOrder, bodyStatus, committed: commitId !== null };
      }),
  };
  sound.add(summary); // the index has passed the same rules
  return summary;
}

function reportWrongCounts(summary: LongBookNavigationSummary, report: ReportIssue): void {
  const { counts, chapterCards } = summary;
  const found = [
    ["worldbuildingCategories", summary.worldbuilding.length],
    ["characters", summary.characters.length],
    ["volumes", summary.volumes.length],
    ["arcs", summary.arcs.length],
    ["chapterCards", chapterCards.length],
    ["committedChapters", chapterCards.filter(({ committed }) => committed).length],
  ] as const;
  for (const [name, count] of found) {
    if (counts[name] !== count) {
      report(["counts", name], "Navigation count does not match its entries.");
    }
  }
}

function reportRepeatedId(summary: LongBookNavigationSummary, report: ReportIssue): void {
  const { worldbuilding, characterTypes, characters, volumes, arcs, chapterCards } = summary;
  const lists = [worldbuilding, characterTypes, characters, volumes, arcs, chapterCards];
  if (lists.some((list) => !areDistinct(list.map(({ id }) => id)))) {
    report([], "Navigation ids must be unique.");
  }
}

function reportUnknownOwners(summary: LongBookNavigationSummary, report: ReportIssue): void {
  const types = new Set<string>(summary.characterTypes.map(({ id }) => id));
  summary.characters.forEach(({ group }, i) => {
    if (!types.has(group)) report(["characters", i, "group"], "Unknown type.");
  });
  const volumes = new Set(summary.volumes.map(({ id }) => id));
  summary.arcs.forEach(({ volumeId }, i) => {
    if (!volumes.has(volumeId)) report(["arcs", i, "volumeId"], "Unknown volume.");
  });
  summary.chapterCards.forEach(({ volumeId }, i) => {
    if (!volumes.has(volumeId)) report(["chapterCards", i, "volumeId"], "Unknown volume.");
  });
}
