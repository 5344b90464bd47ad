import * as v from "valibot";
import { withFastPath } from "@/domain/core/schema-fast-path";
import { EXTENDED_ID, ID_MAX_LENGTH } from "@/domain/core/workspace-ids";

/** An opaque id; only the prefix before the first underscore says something. */
export const LongStableIdSchema = v.pipe(
  v.string(),
  v.trim(),
  v.minLength(3),
  v.maxLength(ID_MAX_LENGTH),
  v.regex(EXTENDED_ID, "Long-form ids must be opaque, prefixed stable ids."),
);

function kindId(prefix: string) {
  const schema = v.pipe(
    LongStableIdSchema,
    v.check((id) => id.startsWith(`${prefix}_`), `Expected a stable ${prefix}_ id.`),
  );
  return withFastPath(schema, (id) => (isLongIdOf(prefix, id) ? id : undefined));
}

export function isLongIdOf(prefix: string, id: unknown): id is string {
  return (
    typeof id === "string" &&
    id.length <= ID_MAX_LENGTH &&
    id.startsWith(prefix) &&
    id[prefix.length] === "_" &&
    EXTENDED_ID.test(id)
  );
}

export const LongBookIdSchema = kindId("longbook");
export const LongWorldbuildingCategoryIdSchema = kindId("world");
export const LongWorldbuildingItemIdSchema = kindId("worlditem");
export const LongCharacterIdSchema = kindId("character");
export const LongCustomCharacterTypeIdSchema = kindId("chartype");
export const LongVolumeIdSchema = kindId("volume");
export const LongArcIdSchema = kindId("arc");
export const LongChapterCardIdSchema = kindId("chapter");
export const LongStoryEventIdSchema = kindId("event");
export const LongStoryPlotIdSchema = kindId("storyplot");
export const LongEventConnectionIdSchema = kindId("connection");
export const LongNarrativePlacementIdSchema = kindId("placement");
export const LongForeshadowingIdSchema = kindId("foreshadow");
export const LongForeshadowingBeatIdSchema = kindId("beat");
export const LongLedgerCommitIdSchema = kindId("commit");
export const LongContinuityFactIdSchema = kindId("fact");
export const LongContinuityOpenLoopIdSchema = kindId("loop");
export const LongFileIdSchema = kindId("file");

/** A place in an ordered list, counted from 1. */
export const positionSchema = v.pipe(v.number(), v.integer(), v.minValue(1));
