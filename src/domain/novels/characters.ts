import * as v from "valibot";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import { validateUniqueValues } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import {
  LongMarkdownFileReferenceSchema,
  LongTitleSchema,
  longCharacterCoreProfileFileId,
  longCharacterRelationshipsFileId,
} from "./files/long-files";
import { LongCharacterIdSchema, LongCustomCharacterTypeIdSchema, positionSchema } from "./long-ids";

/** The types that every novel starts with; the author adds others. */
export const LONG_BUILTIN_CHARACTER_TYPE_IDS = [
  "protagonist",
  "major_supporting",
  "minor_supporting",
  "passerby",
] as const;

export const LongCharacterTypeIdSchema = v.union([
  v.picklist(LONG_BUILTIN_CHARACTER_TYPE_IDS),
  LongCustomCharacterTypeIdSchema,
]);

export const LongCharacterTypeSchema = v.strictObject({
  id: LongCharacterTypeIdSchema,
  title: LongTitleSchema,
  order: positionSchema,
});
export type LongCharacterType = RecordOf<typeof LongCharacterTypeSchema>;

export const DEFAULT_LONG_CHARACTER_TYPES: readonly LongCharacterType[] = [
  { id: "protagonist", title: "主角", order: 1 },
  { id: "major_supporting", title: "主要配角", order: 2 },
  { id: "minor_supporting", title: "次要配角", order: 3 },
  { id: "passerby", title: "路人", order: 4 },
];

export const LONG_ALIAS_MAX_LENGTH = 120;
export const LONG_MAX_ALIASES = 64;
export const LongCharacterSchema = v.pipe(
  v.strictObject({
    id: LongCharacterIdSchema,
    name: LongTitleSchema,
    group: LongCharacterTypeIdSchema,
    order: positionSchema, // within the group
    aliases: v.pipe(
      v.array(trimmedTextSchema(1, LONG_ALIAS_MAX_LENGTH)),
      v.maxLength(LONG_MAX_ALIASES),
    ),
  }),
  rules(({ aliases }, addIssue) => {
    validateUniqueValues(aliases, (i) => ["aliases", i], "character alias", addIssue);
  }),
);
export type LongCharacter = RecordOf<typeof LongCharacterSchema>;

/** A character's own files. Their state and history are stored with each chapter. */
export const LongCharacterFileIndexEntrySchema = v.pipe(
  v.unknown(),
  v.transform(withoutFormerFiles),
  v.strictObject({
    characterId: LongCharacterIdSchema,
    coreProfile: LongMarkdownFileReferenceSchema,
    relationships: LongMarkdownFileReferenceSchema,
  }),
  rules(({ characterId, coreProfile, relationships }, addIssue) => {
    const message = "Character file id must match its stable character id and role.";
    if (coreProfile.id !== longCharacterCoreProfileFileId(characterId)) {
      addIssue(["coreProfile", "id"], message);
    }
    if (relationships.id !== longCharacterRelationshipsFileId(characterId)) {
      addIssue(["relationships", "id"], message);
    }
  }),
);
export type LongCharacterFiles = RecordOf<typeof LongCharacterFileIndexEntrySchema>;

/** Older novels kept one state and one history a character here. */
function withoutFormerFiles(entry: unknown): unknown {
  if (typeof entry !== "object" || entry === null || Array.isArray(entry)) return entry;
  return Object.fromEntries(
    Object.entries(entry).filter(([field]) => field !== "currentState" && field !== "history"),
  );
}
