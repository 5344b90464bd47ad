/*
 * Defines and checks the form of what a model sends to a novel's tools. Small schemas for ids,
 * lists and notes are combined into strict objects for creating, editing and committing, and the
 * types are derived from those. Strict objects refuse unknown keys, and exactOptional lets a key
 * be left out but not be sent as undefined. Only the form is checked, so a well-formed id may
 * still name nothing. The constants are read while the module loads, so each must stay above the
 * schemas that use it.
 */
import * as v from "valibot";
import { textSchema, trimmedTextSchema, workspaceTitleSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import type { RecordOf } from "@/domain/core/schema";
import { EXTENDED_ID, ID_MAX_LENGTH } from "@/domain/core/workspace-ids";
import { LONG_BUILTIN_CHARACTER_TYPE_IDS } from "@/domain/novels/characters";
import {
  LONG_FORESHADOWING_BEAT_TYPES,
  LongForeshadowingSpanSchema,
} from "@/domain/novels/foreshadowing";
import {
  LONG_EVENT_CONNECTION_TYPES,
  LongDisclosureLevelSchema,
  LongNarrativeModeSchema,
  LongStoryTimeModeSchema,
} from "@/domain/novels/plot";

// The words of the novel's tools. Models write their arguments in snake_case.

export const LONG_STAGES = ["worldbuilding", "character", "plot", "draft", "continuity"] as const;
/**
 * Derived from the list, so a stage added there doesn't compile until LONG_STAGE_ROOTS names a
 * root for it.
 */
export type LongStage = (typeof LONG_STAGES)[number];

/** The root that is listed for each stage. */
export const LONG_STAGE_ROOTS = {
  worldbuilding: "worldbuilding",
  character: "character_design",
  plot: "plot_design",
  draft: "draft",
  continuity: "continuity_ledger",
} as const satisfies Record<LongStage, string>;

export const LONG_TOOL_DOCUMENTS = [
  "core_profile",
  "relationships",
  "current_state",
  "history",
  "card",
  "body",
  "character_state",
  "handoff",
  "foreshadowing_changes",
  "world_reveals",
] as const;

export const LONG_CREATE_KINDS = [
  "worldbuilding_item",
  "character",
  "volume",
  "arc",
  "story_plot",
  "chapter_card",
  "story_event",
  "event_connection",
  "narrative_placement",
  "foreshadowing",
  "foreshadowing_beat",
  "continuity_world_reveals",
  "continuity_character",
] as const;

/**
 * Takes an id with any prefix, or none. Both ends must be a letter or digit, so "Arc.1:b-2" passes
 * while "arc_" and "_arc" don't. The pattern alone would take two characters; the length check
 * raises that to three.
 */
export const longToolIdSchema = v.pipe(
  textSchema(3, ID_MAX_LENGTH),
  v.regex(/^[A-Za-z0-9][A-Za-z0-9._:-]*[A-Za-z0-9]$/, "Expected the id of an object."),
);

/**
 * The underscore belongs to the check: for "arc", an id like "arcade_1" fails because it doesn't
 * start with "arc_". A wrong prefix such as "volume_1" is answered with a message that names the
 * expected one.
 */
function objectIdSchema(prefix: string) {
  return v.pipe(
    textSchema(3, ID_MAX_LENGTH),
    v.check(
      (id) => id.startsWith(`${prefix}_`) && EXTENDED_ID.test(id),
      `Expected an id with the ${prefix}_ prefix.`,
    ),
  );
}

const arcIdSchema = objectIdSchema("arc");
/**
 * Fields named chapter_card_id take these ids too, such as "chapter_1".
 */
const chapterIdSchema = objectIdSchema("chapter");
const characterIdSchema = objectIdSchema("character");
const eventIdSchema = objectIdSchema("event");
/**
 * The prefix is shorter than the field's name: foreshadowing_id needs "foreshadow_", and
 * "foreshadowing_1" is refused.
 */
const foreshadowingIdSchema = objectIdSchema("foreshadow");
const volumeIdSchema = objectIdSchema("volume");

/** A list of `least` to `most` texts, none of them twice. */
function distinctListSchema(item: v.GenericSchema<string>, least: number, most: number) {
  // A repeated value is refused, not dropped, and the order is kept, which chapter_order relies
  // on. With `least` 0 an empty list passes; chapter_order uses 1, so it can't be empty.
  return v.pipe(
    v.array(item),
    v.minLength(least),
    v.maxLength(most),
    v.check((values) => areDistinct(values), "Expected no value twice."),
  );
}

/**
 * Either a built-in id as it stands, such as "protagonist", or a custom one with its prefix, such
 * as "chartype_Rival.1". A bare "rival" is neither and is refused.
 */
const characterRoleSchema = v.union([
  v.picklist(LONG_BUILTIN_CHARACTER_TYPE_IDS),
  objectIdSchema("chartype"),
]);
const aliasesSchema = distinctListSchema(textSchema(1, 120), 0, 64);
const arcIdsSchema = distinctListSchema(arcIdSchema, 0, 200);
const characterIdsSchema = distinctListSchema(characterIdSchema, 0, 200);
/**
 * May be empty. A text of 1,000 characters passes, one of 1,001 doesn't.
 */
const noteSchema = textSchema(0, 1000);
/** Of a connection between events, or of a foreshadowing beat. */
const relationTypeSchema = v.picklist([
  ...LONG_EVENT_CONNECTION_TYPES,
  ...LONG_FORESHADOWING_BEAT_TYPES,
]);

/** What a tool may say of an object that it creates. */
export const longCreateMetaSchema = v.strictObject({
  title: v.exactOptional(workspaceTitleSchema),
  name: v.exactOptional(workspaceTitleSchema),
  aliases: v.exactOptional(aliasesSchema),
  type_id: v.exactOptional(characterRoleSchema),
  category_id: v.exactOptional(objectIdSchema("world")),
  volume_id: v.exactOptional(volumeIdSchema),
  arc_id: v.exactOptional(arcIdSchema),
  primary_arc_id: v.exactOptional(v.nullable(arcIdSchema)),
  arc_ids: v.exactOptional(arcIdsSchema),
  character_ids: v.exactOptional(characterIdsSchema),
  character_id: v.exactOptional(characterIdSchema),
  chapter_card_id: v.exactOptional(chapterIdSchema),
  document: v.exactOptional(v.picklist(["current_state", "history"])),
  event_id: v.exactOptional(eventIdSchema),
  source_event_id: v.exactOptional(eventIdSchema),
  target_event_id: v.exactOptional(eventIdSchema),
  truth_event_id: v.exactOptional(v.nullable(eventIdSchema)),
  foreshadowing_id: v.exactOptional(foreshadowingIdSchema),
  placement_id: v.exactOptional(objectIdSchema("placement")),
  time_mode: v.exactOptional(LongStoryTimeModeSchema),
  time_label: v.exactOptional(noteSchema),
  location: v.exactOptional(noteSchema),
  type: v.exactOptional(relationTypeSchema),
  mode: v.exactOptional(LongNarrativeModeSchema),
  disclosure: v.exactOptional(LongDisclosureLevelSchema),
  planned_span: v.exactOptional(LongForeshadowingSpanSchema),
  planned_scope: v.exactOptional(noteSchema),
});
/**
 * Every field is optional, since one shape serves all kinds; `{}` is valid. Only primary_arc_id
 * and truth_event_id may be null here.
 */
export type LongCreateMeta = RecordOf<typeof longCreateMetaSchema>;

/**
 * Kind and meta are checked apart: nothing here ties a field to a kind or demands one for it, so
 * code that handles a kind must look for the fields it needs. Meta itself is required, even if
 * empty, and content may be an empty string.
 */
export const longCreateInputSchema = v.strictObject({
  kind: v.picklist(LONG_CREATE_KINDS),
  meta: longCreateMetaSchema,
  content: v.exactOptional(textSchema(0, 10_000_000)),
  summary: v.exactOptional(trimmedTextSchema(1, 1000)),
});
export type LongCreateInput = RecordOf<typeof longCreateInputSchema>;

/** The metadata that an edit may change; null removes a relation. */
export const longEditMetaSchema = v.pipe(
  v.strictObject({
    type_id: v.exactOptional(characterRoleSchema),
    primary_arc_id: v.exactOptional(v.nullable(arcIdSchema)),
    title: v.exactOptional(workspaceTitleSchema),
    name: v.exactOptional(workspaceTitleSchema),
    aliases: v.exactOptional(aliasesSchema),
    arc_ids: v.exactOptional(arcIdsSchema),
    character_ids: v.exactOptional(characterIdsSchema),
    time_label: v.exactOptional(noteSchema),
    location: v.exactOptional(noteSchema),
    source_event_id: v.exactOptional(eventIdSchema),
    target_event_id: v.exactOptional(eventIdSchema),
    event_id: v.exactOptional(eventIdSchema),
    truth_event_id: v.exactOptional(v.nullable(eventIdSchema)),
    chapter_card_id: v.exactOptional(v.nullable(chapterIdSchema)),
    volume_id: v.exactOptional(v.nullable(volumeIdSchema)),
    arc_id: v.exactOptional(v.nullable(arcIdSchema)),
    type: v.exactOptional(relationTypeSchema),
    mode: v.exactOptional(LongNarrativeModeSchema),
    disclosure: v.exactOptional(LongDisclosureLevelSchema),
    planned_span: v.exactOptional(LongForeshadowingSpanSchema),
    planned_scope: v.exactOptional(noteSchema),
    chapter_order: v.exactOptional(distinctListSchema(chapterIdSchema, 1, 10_000)),
  }),
  v.check((meta) => Object.keys(meta).length > 0, "meta 不能为空。"),
);
/**
 * The type can't express that at least one key is needed; only the parse checks it. The check
 * counts keys, not values, so `{ volume_id: null }` is a valid edit and `{}` is not. Unlike on
 * creation, category_id, character_id, document, foreshadowing_id, placement_id and time_mode are
 * refused as unknown keys, while chapter_order is accepted only here.
 */
export type LongEditMeta = RecordOf<typeof longEditMetaSchema>;

/** Whether a planned foreshadowing beat happens in the text of a commit. */
export const longTouchpointDecisionSchema = v.strictObject({
  foreshadowing_id: foreshadowingIdSchema,
  beat_id: objectIdSchema("beat"),
  status: v.picklist(["committed", "missed"]),
  evidence: trimmedTextSchema(1, 4000),
});
/**
 * Evidence is required for both statuses, so a missed beat needs a text as well.
 */
export type LongTouchpointDecision = RecordOf<typeof longTouchpointDecisionSchema>;

/**
 * The list may be empty, but a commit must contain it: a model with nothing to decide sends `[]`
 * and can't leave the key out.
 */
export const longTouchpointDecisionsSchema = v.pipe(
  v.array(longTouchpointDecisionSchema),
  v.maxLength(100_000),
);

/** Which chapters go into the continuity ledger; without any, the one in focus does. */
export const longCommitInputSchema = v.pipe(
  v.strictObject({
    chapter_card_id: v.exactOptional(chapterIdSchema),
    chapter_card_ids: v.exactOptional(
      v.pipe(v.array(chapterIdSchema), v.minLength(1), v.maxLength(100_000)),
    ),
    summary: trimmedTextSchema(1, 1000),
    foreshadowing_touchpoint_decisions: longTouchpointDecisionsSchema,
  }),
  v.check(
    ({ chapter_card_id, chapter_card_ids }) => !(chapter_card_id && chapter_card_ids),
    "chapter_card_id 与 chapter_card_ids 只能选择一种传入。",
  ),
);

/**
 * The id may be of any kind, while chapter_id must have the chapter prefix. The schema stays in
 * this module and only its type is exported, where both are plain strings, so holding a
 * LongAddress doesn't prove that its ids are well formed.
 */
const longAddressSchema = v.strictObject({
  id: longToolIdSchema,
  document: v.exactOptional(v.picklist(LONG_TOOL_DOCUMENTS)),
  chapter_id: v.exactOptional(chapterIdSchema),
});
export type LongAddress = RecordOf<typeof longAddressSchema>;
