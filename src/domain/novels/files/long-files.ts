import * as v from "valibot";
import { trimmedTextSchema, UTC_TIME, workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { withFastPath } from "@/domain/core/schema-fast-path";
import { isLongIdOf, LongFileIdSchema } from "@/domain/novels/long-ids";

const LONG_WORKSPACE_SCHEMA_VERSION = 1;
const LONG_PROJECT_MANIFEST_SCHEMA_VERSION = 1;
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
export const LONG_TEXT_MAX_LENGTH = 200_000;
export const LongTextSchema = v.pipe(v.string(), v.maxLength(LONG_TEXT_MAX_LENGTH));
export const LONG_SHORT_TEXT_MAX_LENGTH = 4000;
export const LongShortTextSchema = v.pipe(v.string(), v.maxLength(LONG_SHORT_TEXT_MAX_LENGTH));

/** Whether a chapter's body has been written. */
export const LongChapterBodyStatusSchema = v.picklist(["empty", "written"]);

const PATH_MAX_LENGTH = 2048;

export const LongProjectRelativePathSchema = v.pipe(
  v.string(),
  v.trim(),
  v.minLength(1),
  v.maxLength(PATH_MAX_LENGTH),
  v.check(
    isSafeLongProjectPath,
    "Long-form project paths must be safe relative Markdown or JSON paths.",
  ),
);

/** Whether a path names a Markdown or JSON file in one of the project's folders. */
function isSafeLongProjectPath(path: string): boolean {
  return SAFE_PATH.test(path);
}

// No drive; folders that are neither empty nor "." nor ".."; a Markdown or JSON file.
const SAFE_PATH = /^(?![A-Za-z]:\/)(?:(?!\.{1,2}\/)[^/\\\0]+\/)+[^/\\\0]*\.(?:md|json)$/;

// What nearly every safe path looks like: telling it takes half the time.
const PLAIN_PATH = /^\w[\w-]*(?:\/[\w-]+)+\.(?:md|json)$/;

const LongWorkspaceFileReferenceSchema = v.strictObject({
  id: LongFileIdSchema,
  path: LongProjectRelativePathSchema,
  updatedAt: LongTimestampSchema,
});
export type LongWorkspaceFileReference = Readonly<
  v.InferOutput<typeof LongWorkspaceFileReferenceSchema>
>;

export const LongMarkdownFileReferenceSchema = referenceTo(".md");
export const LongJsonFileReferenceSchema = referenceTo(".json");

function referenceTo(extension: string) {
  const schema = v.strictObject({
    ...LongWorkspaceFileReferenceSchema.entries,
    path: v.pipe(
      LongProjectRelativePathSchema,
      v.endsWith(extension, `This long-form file must use a ${extension} path.`),
    ),
  });
  return withFastPath(schema, (value) => (isSoundReference(value, extension) ? value : undefined));
}

/** A fast path that copies nothing, since a long novel has tens of thousands of references. */
function isSoundReference(value: unknown, extension: string): value is LongWorkspaceFileReference {
  if (!hasReferenceFields(value)) return false;
  const { id, path, updatedAt } = value;
  return (
    isLongIdOf("file", id) &&
    typeof path === "string" &&
    path.length <= PATH_MAX_LENGTH &&
    path.endsWith(extension) &&
    (PLAIN_PATH.test(path) || (isSafeLongProjectPath(path) && /^\S/.test(path))) &&
    typeof updatedAt === "string" &&
    UTC_TIME.test(updatedAt)
  );
}

const REFERENCE_FIELDS = ["id", "path", "updatedAt"] as const;

/** Exactly these keys, in their stored order. */
function hasReferenceFields(
  value: unknown,
): value is Record<(typeof REFERENCE_FIELDS)[number], unknown> {
  if (typeof value !== "object") return false;
  let count = 0;
  for (const field in value) if (field !== REFERENCE_FIELDS[count++]) return false;
  return count === REFERENCE_FIELDS.length;
}

export const longWorldbuildingFileId = (categoryId: string) => `file_${categoryId}:content`;
export const longWorldbuildingOverviewFileId = (categoryId: string) =>
  `file_${categoryId}:overview`;
export const longWorldbuildingItemFileId = (itemId: string) => `file_${itemId}:content`;

export const longCharacterCoreProfileFileId = (characterId: string) =>
  `file_${characterId}:core-profile`;
export const longCharacterRelationshipsFileId = (characterId: string) =>
  `file_${characterId}:relationships`;

export const longStoryPlotBodyFileId = (storyPlotId: string) => `file_${storyPlotId}:body`;

export const longChapterBodyFileId = (chapterId: string) => `file_${chapterId}:body`;
export const longChapterCardFileId = (chapterId: string) => `file_${chapterId}:card`;
export const longChapterCharacterStateFileId = (chapterId: string) =>
  `file_${chapterId}:character-state`;
export const longChapterHandoffFileId = (chapterId: string) => `file_${chapterId}:handoff`;
export const longChapterForeshadowingChangesFileId = (chapterId: string) =>
  `file_${chapterId}:continuity:foreshadowing-changes`;
/** Older novels never wrote these files, which their indexes now name: a missing one is empty. */
export const isLongForeshadowingChangesFileId = (fileId: string) =>
  fileId.endsWith(":continuity:foreshadowing-changes");
export const longChapterWorldRevealsFileId = (chapterId: string) =>
  `file_${chapterId}:continuity:world-reveals`;
export const longChapterCharacterCurrentStateFileId = (chapterId: string, characterId: string) =>
  `file_${chapterId}:continuity:character:${characterId}:current-state`;
export const longChapterCharacterHistoryFileId = (chapterId: string, characterId: string) =>
  `file_${chapterId}:continuity:character:${characterId}:history`;

export const longLedgerCommitFileId = (commitId: string) => `file_${commitId}:ledger`;
