/*
 * Sets the shape and size limits of two directory snapshots, one for books and one for novels,
 * told apart by `kind`. Strict objects turn away unknown keys, field schemas bound each value, and
 * `rules` then compare fields with one another. Lists may be cut short, in which case counts
 * beside them say how much was left out. The exported types are derived from the schemas, so a
 * change to a schema changes its type as well.
 */
import * as v from "valibot";
import {
  textSchema,
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import { LONG_BUILTIN_CHARACTER_TYPE_IDS } from "@/domain/novels/characters";

export const DIRECTORY_LIST_MAX_ENTRIES = 10_000;
/**
 * A tighter limit for lists nested in a category, group or volume, since many of those can stand
 * in one snapshot.
 */
export const DIRECTORY_GROUP_MAX_ENTRIES = 50;
/** Chapters before and after the open one; without one, at the start and the end of the book. */
export const CHAPTER_WINDOW_HEAD = 3;
export const CHAPTER_WINDOW_TAIL = 10;
/**
 * 3 before, the open chapter itself and 10 after make 14 entries at most.
 */
const CHAPTER_WINDOW_MAX_ENTRIES = CHAPTER_WINDOW_HEAD + 1 + CHAPTER_WINDOW_TAIL;

const countSchema = wholeNumberSchema(0);
/**
 * The limit is inclusive: with the default, 10,000 items pass and 10,001 fail.
 */
const listOf = <S extends v.GenericSchema>(item: S, most = DIRECTORY_LIST_MAX_ENTRIES) =>
  v.pipe(v.array(item), v.maxLength(most));

/**
 * The id is any trimmed text here, not necessarily a stable id. Chapter window entries reuse these
 * fields, so a change here reaches them too.
 */
const entrySchema = v.strictObject({
  id: trimmedTextSchema(1, 160),
  title: workspaceTitleSchema,
  order: countSchema,
  description: textSchema(0, 20_000),
  status: trimmedTextSchema(1, 128),
});
export type DirectorySnapshotEntry = RecordOf<typeof entrySchema>;

/**
 * Books carry omitted counts but no totals, so there is nothing to check those counts against.
 */
const bookDirectorySchema = v.strictObject({
  kind: v.literal("book"),
  stage: v.picklist(["character", "plot", "draft"]),
  stageDescription: textSchema(0, 20_000),
  draftTitle: workspaceTitleSchema,
  characterFormat: v.picklist(["text", "list"]),
  characters: listOf(entrySchema),
  plotStages: listOf(entrySchema),
  draftSections: listOf(entrySchema),
  activeDraftSectionId: v.nullable(workspaceStableIdSchema),
  omittedCharacterCount: countSchema,
  omittedPlotStageCount: countSchema,
  omittedDraftSectionCount: countSchema,
});
export type BookDirectorySnapshot = RecordOf<typeof bookDirectorySchema>;

const groupEntriesSchema = listOf(entrySchema, DIRECTORY_GROUP_MAX_ENTRIES);
/**
 * Spread into categories, groups and volumes alike. A group of 120 entries may list 50, with 70
 * omitted and 120 in total.
 */
const groupCounts = { totalCount: countSchema, omittedCount: countSchema };

const worldbuildingCategorySchema = v.pipe(
  v.strictObject({
    id: workspaceStableIdSchema,
    title: workspaceTitleSchema,
    format: v.picklist(["text", "list"]),
    items: groupEntriesSchema,
    ...groupCounts,
  }),
  rules(({ format, items, totalCount, omittedCount }, report) => {
    // With 50 items listed and 10 omitted, the total must be 60; anything else means that the
    // agent would be told a wrong size.
    if (items.length + omittedCount !== totalCount) {
      report(["totalCount"], "Worldbuilding item count mismatch.");
    }
    // Counts can't be negative, so a total of 0 together with the rule above leaves both the list
    // and the omitted count empty.
    if (format === "text" && totalCount !== 0) {
      report(["items"], "Text worldbuilding categories have no child items.");
    }
  }),
);

/**
 * Built-in character types have fixed ids, which are accepted beside the stable ids of other
 * groups.
 */
const characterGroupSchema = v.pipe(
  v.strictObject({
    id: v.union([workspaceStableIdSchema, v.picklist(LONG_BUILTIN_CHARACTER_TYPE_IDS)]),
    title: workspaceTitleSchema,
    characters: groupEntriesSchema,
    ...groupCounts,
  }),
  rules(({ characters, totalCount, omittedCount }, report) => {
    if (characters.length + omittedCount !== totalCount) {
      report(["totalCount"], "Character count mismatch.");
    }
  }),
);

/**
 * Volumes are numbered from 1, while the `order` of a plain entry may be 0.
 */
const volumeSchema = v.pipe(
  v.strictObject({
    id: workspaceStableIdSchema,
    title: workspaceTitleSchema,
    order: wholeNumberSchema(1),
    arcs: groupEntriesSchema,
    ...groupCounts,
  }),
  rules(({ arcs, totalCount, omittedCount }, report) => {
    if (arcs.length + omittedCount !== totalCount) report(["totalCount"], "Arc count mismatch.");
  }),
);

/**
 * An exactly optional key may be missing but not present as undefined. `primaryArcId` may also be
 * null, which differs from leaving it out.
 */
const chapterWindowEntrySchema = v.strictObject({
  ...entrySchema.entries,
  volumeId: v.exactOptional(workspaceStableIdSchema),
  primaryArcId: v.exactOptional(v.nullable(workspaceStableIdSchema)),
  bookPosition: wholeNumberSchema(1),
  narrativeOrder: wholeNumberSchema(1),
  bodyStatus: v.picklist(["empty", "written"]),
  committed: v.boolean(),
  active: v.boolean(),
});
export type ChapterWindowEntry = RecordOf<typeof chapterWindowEntrySchema>;

const longDirectorySchema = v.pipe(
  v.strictObject({
    kind: v.literal("long"),
    worldbuilding: listOf(worldbuildingCategorySchema),
    characterGroups: listOf(characterGroupSchema),
    bookLineAvailable: v.boolean(),
    volumes: listOf(volumeSchema),
    chapterWindow: listOf(chapterWindowEntrySchema, CHAPTER_WINDOW_MAX_ENTRIES),
    writtenChapterCount: countSchema,
    emptyChapterCount: countSchema,
    committedChapterCount: countSchema,
    omittedWorldbuildingCount: countSchema,
    omittedVolumeCount: countSchema,
    omittedChapterCount: countSchema,
    storyPlotCount: v.exactOptional(countSchema),
    storyEventCount: v.exactOptional(countSchema),
    foreshadowingCount: v.exactOptional(countSchema),
    committedThroughChapterId: v.exactOptional(v.nullable(workspaceStableIdSchema)),
    committedThroughChapterTitle: v.exactOptional(v.nullable(workspaceTitleSchema)),
    legalListScopes: listOf(trimmedTextSchema(1, 256)),
  }),
  rules(({ chapterWindow }, report) => {
    // None active is valid too, as when no chapter is open.
    if (chapterWindow.filter(({ active }) => active).length > 1) {
      report(["chapterWindow"], "Only one chapter may be active.");
    }
  }),
);
export type LongDirectorySnapshot = RecordOf<typeof longDirectorySchema>;

/** The table of contents that an agent is given at the start of a run. */
export const writingAgentDirectorySnapshotSchema = v.variant("kind", [
  bookDirectorySchema,
  longDirectorySchema,
]);
