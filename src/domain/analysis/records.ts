/*
 * Defines the stored form of the analysis feature: stories, presets and results, with their
 * limits. The schemas build on each other up to analysisDataSchema, and the types are derived from
 * them. The limits are exported because limits.ts and budget.ts check some of them too, with
 * messages for the author.
 */
import * as v from "valibot";
import {
  textSchema,
  trimmedTextSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import type { RecordOf } from "@/domain/core/schema";

/** Both for the stored stories and for one run. */
export const MAX_ANALYSIS_SOURCES = 10;
/** For one run. */
export const MAX_ANALYSIS_PROFILES = 6;
/**
 * The messages in limits.ts spell out this number and others from here, so they must change
 * together.
 */
export const MAX_STORED_PROFILES = 30;
export const ANALYSIS_LENGTH_LIMITS = {
  title: 256,
  name: 120,
  description: 2000,
  systemPrompt: 100_000,
  text: 2_000_000,
} as const;

const limits = ANALYSIS_LENGTH_LIMITS;
/**
 * One to 120 ASCII letters, digits, underscores or hyphens; an empty id, a dot or a space is
 * refused.
 */
const idSchema = v.pipe(v.string(), v.regex(/^[A-Za-z0-9_-]{1,120}$/));

export const analysisSourceSchema = v.strictObject({
  id: idSchema,
  title: trimmedTextSchema(1, limits.title),
  text: trimmedTextSchema(1, limits.text),
  kind: v.picklist(["file", "paste"]),
  importedAt: workspaceTimestampSchema,
});
/** A story to analyse. */
export type AnalysisSource = RecordOf<typeof analysisSourceSchema>;

/**
 * The domain selects the shape, so "style" is only possible for a skill, and "plot" only for a
 * material.
 */
const analysisOutputSchema = v.variant("domain", [
  v.strictObject({
    domain: v.literal("material"),
    kind: v.picklist(["plot", "character"]),
    stageId: v.picklist(["pacing", "character"]),
  }),
  v.strictObject({
    domain: v.literal("skill"),
    kind: v.literal("style"),
    stageId: v.literal("expert_section_writer"),
  }),
]);
/** The kind of library, and the stage, into which a preset's results are saved. */
export type AnalysisOutput = RecordOf<typeof analysisOutputSchema>;

/**
 * The description may be empty. The prompt needs at least one character that isn't white space.
 */
export const analysisProfileSchema = v.strictObject({
  id: idSchema,
  name: trimmedTextSchema(1, limits.name),
  description: textSchema(0, limits.description),
  systemPrompt: v.pipe(textSchema(1, limits.systemPrompt), v.regex(/\S/)),
  selectionMode: v.picklist(["single", "multiple"]),
  output: analysisOutputSchema,
});
/** A preset. */
export type AnalysisProfile = RecordOf<typeof analysisProfileSchema>;

export const analysisResultSchema = v.strictObject({
  name: trimmedTextSchema(1, limits.name),
  description: trimmedTextSchema(1, limits.description),
  /** Markdown without a metadata header. */
  content: trimmedTextSchema(1, limits.text),
});
export type AnalysisResult = RecordOf<typeof analysisResultSchema>;

/**
 * Holds a whole copy of the preset and just the titles of the stories, so a result stays readable
 * after either is edited or removed.
 */
const analysisRecordSchema = v.strictObject({
  id: idSchema,
  /** As it was when the analysis ran. */
  profile: analysisProfileSchema,
  sourceTitles: v.array(v.string()),
  result: analysisResultSchema,
  createdAt: workspaceTimestampSchema,
  /** Once in a library, a result is neither edited nor saved again. */
  saved: v.boolean(),
});
export type AnalysisRecord = RecordOf<typeof analysisRecordSchema>;

/**
 * At least one preset must remain, while stories and results may be empty. Results have no upper
 * limit.
 */
export const analysisDataSchema = v.strictObject({
  schemaVersion: v.literal(1),
  sources: listSchema(analysisSourceSchema, 0, MAX_ANALYSIS_SOURCES),
  profiles: listSchema(analysisProfileSchema, 1, MAX_STORED_PROFILES),
  results: listSchema(analysisRecordSchema, 0, Number.POSITIVE_INFINITY),
});
export type AnalysisData = RecordOf<typeof analysisDataSchema>;

/**
 * Ids must differ within one list only; a story and a result may share one. As a function
 * declaration it is hoisted, so the schema above can call it.
 */
function listSchema<T extends { id: string }>(
  item: v.GenericSchema<unknown, T>,
  least: number,
  most: number,
) {
  return v.pipe(
    v.array(item),
    v.minLength(least),
    v.maxLength(most),
    v.check((items) => areDistinct(items.map(({ id }) => id)), "ID 不能重复。"),
  );
}
