import * as v from "valibot";
import { seenBefore } from "@/domain/core/lists/distinct";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { ID_MAX_LENGTH } from "@/domain/core/workspace-ids";
import {
  LongChapterBodyStatusSchema,
  LongMarkdownFileReferenceSchema,
  type LongWorkspaceFileReference,
  longChapterBodyFileId,
  longChapterCardFileId,
  longChapterCharacterCurrentStateFileId,
  longChapterCharacterHistoryFileId,
  longChapterCharacterStateFileId,
  longChapterForeshadowingChangesFileId,
  longChapterHandoffFileId,
  longChapterWorldRevealsFileId,
} from "./files/long-files";
import {
  canonicalForeshadowingChanges,
  longChapterCharacterContinuityFilePath,
  longChapterContinuityFilePath,
} from "./files/long-layout";
import {
  LongChapterCardIdSchema,
  LongCharacterIdSchema,
  LongLedgerCommitIdSchema,
} from "./long-ids";

/** A character's state after a chapter, and their history until then. */
const LongChapterCharacterContinuityFileIndexEntrySchema = v.strictObject({
  characterId: LongCharacterIdSchema,
  currentState: LongMarkdownFileReferenceSchema,
  history: LongMarkdownFileReferenceSchema,
});
export type LongChapterCharacterContinuity = RecordOf<
  typeof LongChapterCharacterContinuityFileIndexEntrySchema
>;

const storedChapterFilesSchema = v.strictObject({
  chapterCardId: LongChapterCardIdSchema,
  body: LongMarkdownFileReferenceSchema,
  card: LongMarkdownFileReferenceSchema,
  characterState: LongMarkdownFileReferenceSchema,
  handoff: LongMarkdownFileReferenceSchema,
  foreshadowingChanges: v.exactOptional(LongMarkdownFileReferenceSchema),
  worldReveals: v.exactOptional(v.nullable(LongMarkdownFileReferenceSchema), null),
  characterContinuity: v.exactOptional(
    v.pipe(v.array(LongChapterCharacterContinuityFileIndexEntrySchema), v.maxLength(100_000)),
    [],
  ),
  bodyStatus: v.exactOptional(LongChapterBodyStatusSchema, "empty"),
  commitId: v.nullable(LongLedgerCommitIdSchema),
});

/** The files of one chapter, and the ledger commit that recorded it. */
export type LongChapterFiles = Required<RecordOf<typeof storedChapterFilesSchema>>;

export const LongChapterFileIndexEntrySchema = v.pipe(
  storedChapterFilesSchema,
  // Older novels don't name this file yet.
  v.transform(({ chapterCardId, body, card, characterState, handoff, ...others }) => ({
    chapterCardId,
    body,
    card,
    characterState,
    handoff,
    foreshadowingChanges: canonicalForeshadowingChanges(chapterCardId, body.updatedAt),
    ...others,
  })),
  rules((files, addIssue) => validateChapterFiles(files, addIssue)),
);

/** Where each chapter's files stand in the list; the first place, should a chapter have two. */
export const placesOfChapterFiles = memoizeWeakly(
  (chapters: readonly LongChapterFiles[]): ReadonlyMap<string, number> => {
    const places = new Map<string, number>();
    chapters.forEach(({ chapterCardId }, place) => {
      if (!places.has(chapterCardId)) places.set(chapterCardId, place);
    });
    return places;
  },
);

export function chapterFilesOf(files: LongChapterFiles): LongWorkspaceFileReference[] {
  return [files.body, files.card, ...continuityFilesOf(files)];
}

/** How many files `chapterFilesOf` lists. */
export function chapterFileCount({ worldReveals, characterContinuity }: LongChapterFiles): number {
  return (worldReveals ? 6 : 5) + 2 * characterContinuity.length;
}

/** The documents that tell how the story stands after a chapter. */
export function continuityFilesOf(files: LongChapterFiles): LongWorkspaceFileReference[] {
  return [
    files.characterState,
    files.handoff,
    files.foreshadowingChanges,
    ...(files.worldReveals ? [files.worldReveals] : []),
    ...files.characterContinuity.flatMap(({ currentState, history }) => [currentState, history]),
  ];
}

const ROLE_FILES = [
  ["body", longChapterBodyFileId],
  ["card", longChapterCardFileId],
  ["characterState", longChapterCharacterStateFileId],
  ["handoff", longChapterHandoffFileId],
] as const;

function validateChapterFiles(files: LongChapterFiles, addIssue: ReportIssue): void {
  const { chapterCardId, foreshadowingChanges, worldReveals, characterContinuity } = files;
  for (const [role, idOf] of ROLE_FILES) {
    if (files[role].id !== idOf(chapterCardId)) {
      addIssue([role, "id"], "Chapter file id must match its stable chapter-card id and role.");
    }
  }

  expectFile(
    foreshadowingChanges,
    longChapterForeshadowingChangesFileId(chapterCardId),
    longChapterContinuityFilePath(chapterCardId, "foreshadowing-changes.md"),
    "Foreshadowing changes",
    "stable chapter-card id",
    (field, message) => addIssue(["foreshadowingChanges", field], message),
  );
  if (foreshadowingChanges.id.length > ID_MAX_LENGTH) {
    addIssue(["foreshadowingChanges", "id"], "The chapter-card id is too long to name its files.");
  }
  if (worldReveals) {
    expectFile(
      worldReveals,
      longChapterWorldRevealsFileId(chapterCardId),
      longChapterContinuityFilePath(chapterCardId, "world-reveals.md"),
      "World reveals",
      "stable chapter-card id",
      (field, message) => addIssue(["worldReveals", field], message),
    );
  }

  const characterIds = new Set<string>();
  characterContinuity.forEach(({ characterId, currentState, history }, k) => {
    if (seenBefore(characterIds, characterId)) {
      addIssue(
        ["characterContinuity", k, "characterId"],
        "Chapter character continuity entries must have unique character ids.",
      );
    }
    expectFile(
      currentState,
      longChapterCharacterCurrentStateFileId(chapterCardId, characterId),
      longChapterCharacterContinuityFilePath(chapterCardId, characterId, "current-state.md"),
      "Character current-state",
      "chapter and character ids",
      (field, message) => addIssue(["characterContinuity", k, "currentState", field], message),
    );
    expectFile(
      history,
      longChapterCharacterHistoryFileId(chapterCardId, characterId),
      longChapterCharacterContinuityFilePath(chapterCardId, characterId, "history.md"),
      "Character history",
      "chapter and character ids",
      (field, message) => addIssue(["characterContinuity", k, "history", field], message),
    );
  });
}

function expectFile(
  file: LongWorkspaceFileReference,
  id: string,
  path: string,
  name: string,
  owner: string,
  report: (field: "id" | "path", message: string) => void,
): void {
  if (file.id !== id) report("id", `${name} file id must match its ${owner}.`);
  if (file.path !== path) report("path", `${name} must use the chapter continuity path.`);
}
