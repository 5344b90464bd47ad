/*
 * Names, paths and references of the files in a long-form project are defined here. Path checks
 * build on one another: the general rule admits Markdown and JSON, and the two reference schemas
 * narrow it to one suffix. The builders at the end derive a file id from the id of its owner by
 * plain string assembly, so the same owner gives the same id each time. They validate nothing
 * themselves.
 */
import * as v from "valibot";
import { parse } from "@/domain/core/schema";
import { trimmedTextSchema, workspaceTimestampSchema } from "@/domain/core/workspace-records";
import { LongFileIdSchema } from "./long-ids";

/**
 * The workspace and the manifest are counted separately. Their schemas accept the exact number
 * alone, so raising one makes data that carries the old number fail to parse.
 */
export const LONG_WORKSPACE_SCHEMA_VERSION = 1;
export const LONG_PROJECT_MANIFEST_SCHEMA_VERSION = 1;
export const LongWorkspaceSchemaVersionSchema = v.literal(LONG_WORKSPACE_SCHEMA_VERSION);
export const LongProjectManifestSchemaVersionSchema = v.literal(
  LONG_PROJECT_MANIFEST_SCHEMA_VERSION,
);

export const LONG_WORKSPACE_INDEX_PATH = "long/index.json";
export const LONG_WORKSPACE_INDEX_FILE_ID = "file_long-workspace-index";
export const LONG_BOOK_LINE_FILE_ID = "file_long-book-line";
export const LONG_CHARACTER_OVERVIEW_FILE_ID = "file_characters:overview";
export const LONG_CHARACTER_OVERVIEW_PATH = "long/characters/overview.md";

export const LongTimestampSchema = workspaceTimestampSchema;
export const LongTitleSchema = trimmedTextSchema(1, 256);
/**
 * Unlike titles, these two texts are neither trimmed nor required to have content.
 */
export const LongTextSchema = v.pipe(v.string(), v.maxLength(200_000));
export const LongShortTextSchema = v.pipe(v.string(), v.maxLength(4000));

/** Whether a chapter's body has been written. */
export const LongChapterBodyStatusSchema = v.picklist(["empty", "written"]);

/**
 * Trimming runs before the other checks, and the parsed value is the trimmed path.
 */
export const LongProjectRelativePathSchema = v.pipe(
  v.string(),
  v.trim(),
  v.minLength(1),
  v.maxLength(2048),
  v.check(
    isSafeLongProjectPath,
    "Long-form project paths must be safe relative Markdown or JSON paths.",
  ),
);

/** Whether a path names a Markdown or JSON file in one of the project's folders. */
export function isSafeLongProjectPath(path: string): boolean {
  // `long/index.json` splits into two filled segments and passes. `index.json` has one segment,
  // and `/long/a.md` starts with an empty one, so both fail. `C:/a.md` would pass the segment
  // tests, hence the drive pattern. Backslashes are refused because splitting on "/" would not see
  // a ".." behind one. The suffix must be in lower case, and nothing is trimmed here.
  const segments = path.split("/");
  return (
    segments.length >= 2 &&
    segments.every((segment) => segment !== "" && segment !== "." && segment !== "..") &&
    !/^[A-Za-z]:\//.test(path) &&
    !/[\\\0]/.test(path) &&
    /\.(?:md|json)$/.test(path)
  );
}

export const LongWorkspaceFileReferenceSchema = v.strictObject({
  id: LongFileIdSchema,
  path: LongProjectRelativePathSchema,
  updatedAt: LongTimestampSchema,
});
export type LongWorkspaceFileReference = Readonly<
  v.InferOutput<typeof LongWorkspaceFileReferenceSchema>
>;

/**
 * `path` has to follow the spread, or the general path schema would replace the narrower one.
 */
export const LongMarkdownFileReferenceSchema = v.strictObject({
  ...LongWorkspaceFileReferenceSchema.entries,
  path: v.pipe(
    LongProjectRelativePathSchema,
    v.endsWith(".md", "This long-form file must use a .md path."),
  ),
});

export const LongJsonFileReferenceSchema = v.strictObject({
  ...LongWorkspaceFileReferenceSchema.entries,
  path: v.pipe(
    LongProjectRelativePathSchema,
    v.endsWith(".json", "This long-form file must use a .json path."),
  ),
});

/**
 * Builds the reference alone and writes no file. Going through the schema holds the id, path and
 * time to the same rules as stored references.
 */
export function createEmptyLongMarkdownFileReference(
  id: string,
  path: string,
  updatedAt: string,
): LongWorkspaceFileReference {
  return parse(LongMarkdownFileReferenceSchema, { id, path, updatedAt });
}

/**
 * Items use the same pattern further down, so a category and an item with equal ids would get the
 * same file id.
 */
export const longWorldbuildingFileId = (categoryId: string) => `file_${categoryId}:content`;
export const longWorldbuildingOverviewFileId = (categoryId: string) =>
  `file_${categoryId}:overview`;
export const longWorldbuildingItemFileId = (itemId: string) => `file_${itemId}:content`;

/**
 * Takes no id, because there is a single overview for all characters.
 */
export const longCharacterOverviewFileId = () => LONG_CHARACTER_OVERVIEW_FILE_ID;
export const longCharacterOverviewContentPath = () => LONG_CHARACTER_OVERVIEW_PATH;
export const longCharacterCoreProfileFileId = (characterId: string) =>
  `file_${characterId}:core-profile`;
export const longCharacterRelationshipsFileId = (characterId: string) =>
  `file_${characterId}:relationships`;
// The two former files of a character's state; old works still name them.
export const longCharacterCurrentStateFileId = (characterId: string) =>
  `file_${characterId}:current-state`;
export const longCharacterHistoryFileId = (characterId: string) => `file_${characterId}:history`;

export const longStoryPlotBodyFileId = (storyPlotId: string) => `file_${storyPlotId}:body`;

/**
 * For `chapter_2` this gives `file_chapter_2:body`; the other chapter files differ only in what
 * follows the chapter id.
 */
export const longChapterBodyFileId = (chapterId: string) => `file_${chapterId}:body`;
export const longChapterCardFileId = (chapterId: string) => `file_${chapterId}:card`;
export const longChapterCharacterStateFileId = (chapterId: string) =>
  `file_${chapterId}:character-state`;
export const longChapterHandoffFileId = (chapterId: string) => `file_${chapterId}:handoff`;
export const longChapterForeshadowingChangesFileId = (chapterId: string) =>
  `file_${chapterId}:continuity:foreshadowing-changes`;
export const longChapterWorldRevealsFileId = (chapterId: string) =>
  `file_${chapterId}:continuity:world-reveals`;
/**
 * Both arguments are strings, so the compiler will not notice if they are swapped. `chapter_2`
 * with `character_1` gives `file_chapter_2:continuity:character:character_1:current-state`.
 */
export const longChapterCharacterCurrentStateFileId = (chapterId: string, characterId: string) =>
  `file_${chapterId}:continuity:character:${characterId}:current-state`;
/**
 * Belongs to one chapter, unlike `longCharacterHistoryFileId`, whose id holds the character alone.
 */
export const longChapterCharacterHistoryFileId = (chapterId: string, characterId: string) =>
  `file_${chapterId}:continuity:character:${characterId}:history`;

export const longLedgerCommitFileId = (commitId: string) => `file_${commitId}:ledger`;
