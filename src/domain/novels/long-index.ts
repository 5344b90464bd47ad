import * as v from "valibot";
import { recordListSchema } from "@/domain/core/lists/record-list";
import type { RecordOf } from "@/domain/core/schema";
import { memoizedSchema } from "@/domain/core/schema-fast-path";
import { LongChapterFileIndexEntrySchema } from "./chapters";
import {
  DEFAULT_LONG_CHARACTER_TYPES,
  LongCharacterFileIndexEntrySchema,
  LongCharacterSchema,
  LongCharacterTypeSchema,
} from "./characters";
import {
  LongMarkdownFileReferenceSchema,
  LongTimestampSchema,
  LongWorkspaceSchemaVersionSchema,
} from "./files/long-files";
import { LongForeshadowingSchema } from "./foreshadowing";
import { LongLedgerCommitIndexSchema } from "./ledger/commits";
import { LongBookIdSchema } from "./long-ids";
import {
  LongArcSchema,
  LongChapterCardSchema,
  LongEventConnectionSchema,
  LongNarrativePlacementSchema,
  LongStoryEventSchema,
  LongStoryPlotSchema,
  LongVolumeSchema,
} from "./plot";
import {
  DEFAULT_LONG_WORKSPACE_FEATURE_SETTINGS,
  LongWorkspaceFeatureSettingsSchema,
  LongWorldbuildingCategorySchema,
} from "./worldbuilding";

export const LongPlotIndexSchema = v.strictObject({
  volumes: recordListSchema(LongVolumeSchema, 10_000),
  arcs: recordListSchema(LongArcSchema, 100_000),
  chapterCards: recordListSchema(LongChapterCardSchema, 100_000),
  storyEvents: recordListSchema(LongStoryEventSchema, 200_000),
  storyPlots: v.exactOptional(recordListSchema(LongStoryPlotSchema, 200_000), []),
  eventConnections: recordListSchema(LongEventConnectionSchema, 400_000),
  narrativePlacements: recordListSchema(LongNarrativePlacementSchema, 400_000),
  foreshadowing: recordListSchema(LongForeshadowingSchema, 100_000),
});
export type LongPlot = RecordOf<typeof LongPlotIndexSchema>;

/** The fields alone; the cross-record rules are in `rules/index-validation.ts`. */
export const LongWorkspaceIndexSnapshotObjectSchema = v.strictObject({
  schemaVersion: LongWorkspaceSchemaVersionSchema,
  bookId: LongBookIdSchema,
  updatedAt: LongTimestampSchema,
  bookLine: memoizedSchema(LongMarkdownFileReferenceSchema),
  writeReceipts: v.exactOptional(recordListSchema(LongMarkdownFileReferenceSchema, 100_000)),
  featureSettings: v.exactOptional(
    LongWorkspaceFeatureSettingsSchema,
    DEFAULT_LONG_WORKSPACE_FEATURE_SETTINGS,
  ),
  worldbuilding: recordListSchema(LongWorldbuildingCategorySchema, 10_000),
  characterOverview: v.exactOptional(memoizedSchema(LongMarkdownFileReferenceSchema)),
  characterTypes: v.exactOptional(recordListSchema(LongCharacterTypeSchema, 10_000), () => [
    ...DEFAULT_LONG_CHARACTER_TYPES,
  ]),
  characters: recordListSchema(LongCharacterSchema, 100_000),
  characterFiles: recordListSchema(LongCharacterFileIndexEntrySchema, 100_000),
  plot: LongPlotIndexSchema,
  chapters: recordListSchema(LongChapterFileIndexEntrySchema, 100_000),
  ledger: LongLedgerCommitIndexSchema,
});

/** The whole structure of a novel, as "long/index.json" keeps it. */
export type LongWorkspaceIndex = RecordOf<typeof LongWorkspaceIndexSnapshotObjectSchema>;
