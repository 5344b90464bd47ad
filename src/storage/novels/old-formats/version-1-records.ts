/*
 * Defines the shape of a version 1 index, from small records up to the whole. Objects are strict,
 * so an unexpected key fails instead of being lost unnoticed in the migration. Each schema looks
 * at its own record only; links between records, such as a card's volume, are left to separate
 * rules. Several parts are exported because they are shared with version 2, so a change here can
 * affect both formats.
 */
import * as v from "valibot";
import {
  textSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import {
  workspaceFileReferenceSchema,
  workspaceMarkdownFileReferenceSchema,
} from "@/domain/core/workspace-records";

/**
 * What novels of the phone's first format are made of. Nothing writes it any more, so these records
 * never change. Version 2 added to them and changed none but the ledger.
 */
export const orderSchema = wholeNumberSchema(1);
/**
 * Prose may be empty. The limit is far above that of today's planning notes, which the conversion
 * therefore has to cut.
 */
export const proseSchema = textSchema(0, 100_000);
export const markdownFileSchema = workspaceMarkdownFileReferenceSchema;

const fileLayoutSchema = v.picklist(["top-tabs", "right-list", "left-tree"]);
const longWorkspaceFeatureSettingsSchema = v.strictObject({
  worldbuildingItemLayout: fileLayoutSchema,
  characterAndContinuityItemLayout: fileLayoutSchema,
  plotItemLayout: fileLayoutSchema,
});

const longWorldbuildingItemSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("worlditem"),
  title: workspaceTitleSchema,
  order: orderSchema,
  file: markdownFileSchema,
});

/**
 * Spread into both kinds of category below, because each of them is a strict object and must name
 * all of its keys.
 */
const categoryEntries = {
  id: prefixedWorkspaceIdSchema("world"),
  title: workspaceTitleSchema,
  order: orderSchema,
};
/**
 * `format` selects the branch: a text category is a single file, while a list has an overview and
 * one file per item. Each branch also demands its own value of `contentAuthority`.
 */
const longWorldbuildingCategorySchema = v.variant("format", [
  v.strictObject({
    ...categoryEntries,
    format: v.literal("text"),
    contentAuthority: v.literal("markdown"),
    file: markdownFileSchema,
  }),
  v.strictObject({
    ...categoryEntries,
    format: v.literal("list"),
    contentAuthority: v.literal("files"),
    overview: markdownFileSchema,
    items: listOf(longWorldbuildingItemSchema, 10_000),
  }),
]);

const longCharacterTypeSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("chartype"),
  title: workspaceTitleSchema,
  order: orderSchema,
});

/**
 * `group` holds the id of a character type, and nothing here checks that the type exists. Aliases
 * may repeat; the migration drops the repeats.
 */
const longCharacterSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("character"),
  name: workspaceTitleSchema,
  group: prefixedWorkspaceIdSchema("chartype"),
  order: orderSchema,
  aliases: listOf(workspaceTitleSchema, 100),
});

/**
 * Kept apart from the character itself and joined to it by `characterId`, so the two lists have to
 * be matched up by id.
 */
const longCharacterFilesSchema = v.strictObject({
  characterId: prefixedWorkspaceIdSchema("character"),
  coreProfile: markdownFileSchema,
  relationships: markdownFileSchema,
});

const longVolumeSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("volume"),
  title: workspaceTitleSchema,
  order: orderSchema,
  summary: proseSchema,
});

/**
 * An arc belongs to exactly one volume, and a story plot to exactly one arc.
 */
const longArcSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("arc"),
  volumeId: prefixedWorkspaceIdSchema("volume"),
  title: workspaceTitleSchema,
  order: orderSchema,
  summary: proseSchema,
  outline: proseSchema,
});

const longStoryPlotSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("storyplot"),
  arcId: prefixedWorkspaceIdSchema("arc"),
  title: workspaceTitleSchema,
  order: orderSchema,
  file: markdownFileSchema,
});

/**
 * `primaryArcId` is null for a chapter outside all arcs. If it is set, validateOutline demands an
 * arc of the card's own volume.
 */
const longChapterCardSchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("chapter"),
  volumeId: prefixedWorkspaceIdSchema("volume"),
  primaryArcId: v.nullable(prefixedWorkspaceIdSchema("arc")),
  title: workspaceTitleSchema,
  narrativeOrder: orderSchema, // in the whole book; today it is counted within the volume
});

export const longPlotIndexSchema = v.strictObject({
  volumes: listOf(longVolumeSchema, 10_000),
  arcs: listOf(longArcSchema),
  storyPlots: listOf(longStoryPlotSchema),
  chapterCards: listOf(longChapterCardSchema),
});

/**
 * The files of one chapter, joined to its card by `chapterCardId`. `body` and `card` stand apart
 * from the others, which continuityFiles collects and which an interrupted append may not write
 * to.
 */
const longChapterFilesSchema = v.strictObject({
  chapterCardId: prefixedWorkspaceIdSchema("chapter"),
  body: markdownFileSchema,
  card: markdownFileSchema,
  characterState: markdownFileSchema,
  handoff: markdownFileSchema,
  foreshadowingChanges: markdownFileSchema,
  worldReveals: markdownFileSchema,
  characterContinuity: listOf(
    v.strictObject({
      characterId: prefixedWorkspaceIdSchema("character"),
      currentState: markdownFileSchema,
      history: markdownFileSchema,
    }),
  ),
  bodyStatus: v.picklist(["empty", "written"]),
  commitId: v.nullable(prefixedWorkspaceIdSchema("commit")),
});

/**
 * Has no chapter field, since that is where the versions differ: a commit here names one chapter,
 * a later one a list. `path` comes after the spread and so replaces the general rule with a
 * narrower one: `long/ledger/record-1.json` passes, the same name in another directory doesn't.
 */
export const commitEntries = {
  id: prefixedWorkspaceIdSchema("commit"),
  sequence: orderSchema,
  committedAt: workspaceTimestampSchema,
  recordFile: v.strictObject({
    ...workspaceFileReferenceSchema.entries,
    path: v.pipe(
      workspaceFileReferenceSchema.entries.path,
      v.startsWith("long/ledger/"),
      v.endsWith(".json"),
    ),
  }),
};
const longLedgerCommitReferenceSchema = v.strictObject({
  ...commitEntries,
  chapterCardId: prefixedWorkspaceIdSchema("chapter"),
});

/**
 * Counts may be zero, unlike orders, which start at one.
 */
const countSchema = wholeNumberSchema(0);
/**
 * A novel without commits is valid: the list may be empty, and both the last committed chapter and
 * the latest handoff may be null.
 */
export const longLedgerIndexSchema = v.strictObject({
  committedThroughChapterId: v.nullable(prefixedWorkspaceIdSchema("chapter")),
  commits: listOf(longLedgerCommitReferenceSchema),
  projection: v.strictObject({
    factCount: countSchema,
    knowledgeCount: countSchema,
    openLoopCount: countSchema,
    latestHandoff: v.nullable(markdownFileSchema),
  }),
});

/** The fields of a version 1 index, without the cross-record rules. */
export const firstIndexSchema = v.strictObject({
  schemaVersion: v.literal(1),
  bookId: prefixedWorkspaceIdSchema("longbook"),
  updatedAt: workspaceTimestampSchema,
  featureSettings: longWorkspaceFeatureSettingsSchema,
  bookLine: markdownFileSchema,
  worldbuilding: listOf(longWorldbuildingCategorySchema, 10_000),
  characterOverview: markdownFileSchema,
  characterTypes: listOf(longCharacterTypeSchema, 10_000),
  characters: listOf(longCharacterSchema),
  characterFiles: listOf(longCharacterFilesSchema),
  plot: longPlotIndexSchema,
  chapters: listOf(longChapterFilesSchema),
  ledger: longLedgerIndexSchema,
});
/**
 * Derived from the schema, so the two can't drift apart.
 */
export type FirstIndex = RecordOf<typeof firstIndexSchema>;

/**
 * Must stay a function declaration: the schemas above call it while the module loads, and a
 * constant defined down here would not be ready yet. A list longer than `most` is refused, not
 * cut.
 */
export function listOf<S extends v.GenericSchema>(entrySchema: S, most = 100_000) {
  return v.pipe(v.array(entrySchema), v.maxLength(most));
}
