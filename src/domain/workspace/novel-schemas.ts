/** The schemas of a novel under the names by which the storage knows its records. */
export {
  LongChapterFileIndexEntrySchema as longChapterFilesSchema,
  LongLedgerCommitIndexEntrySchema as longLedgerCommitReferenceSchema,
  LongLedgerCommitIndexSchema as longLedgerIndexSchema,
} from "@/domain/novels/chapters";
export {
  LongCharacterFileIndexEntrySchema as longCharacterFilesSchema,
  LongCharacterSchema as longCharacterSchema,
  LongCharacterTypeSchema as longCharacterTypeSchema,
} from "@/domain/novels/characters";
export { canonicalLongWorkspaceIndexSchema as longWorkspaceIndexSchema } from "@/domain/novels/index-validation";
export { LongPlotIndexSchema as longPlotIndexSchema } from "@/domain/novels/long-index";
export { LongProjectManifestSchema as longProjectManifestSchema } from "@/domain/novels/long-manifest";
export {
  LongArcSchema as longArcSchema,
  LongChapterCardSchema as longChapterCardSchema,
  LongStoryPlotSchema as longStoryPlotSchema,
  LongVolumeSchema as longVolumeSchema,
} from "@/domain/novels/plot";
export {
  LongWorkspaceFeatureSettingsSchema as longWorkspaceFeatureSettingsSchema,
  LongWorldbuildingCategorySchema as longWorldbuildingCategorySchema,
  LongWorldbuildingItemSchema as longWorldbuildingItemSchema,
} from "@/domain/novels/worldbuilding";
