// Published skills, skill libraries and skill groups.
import * as v from "valibot";
import {
  catalogLibraryTypeSchema,
  skillKindSchema,
  skillStageIdSchema,
} from "@/domain/catalog/kinds";
import {
  communityIdSchema,
  listedFields,
  listFilterFields,
  pageSchema,
  publicationFields,
} from "@/domain/community/fields";
import { wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";

/** The longest overview or skill text. */
export const MARKETPLACE_CONTENT_MAX_CHARACTERS = 100_000;
export const MARKETPLACE_LIBRARY_MAX_SKILLS = 4096;
export const MARKETPLACE_GROUP_MAX_MEMBERS = 200;

const MARKETPLACE_CONTENT_TYPES = ["group", "library", "skill"] as const;
const MarketplaceContentTypeSchema = v.picklist(MARKETPLACE_CONTENT_TYPES);
export type MarketplaceContentType = RecordOf<typeof MarketplaceContentTypeSchema>;

export const MarketplaceSkillKindSchema = skillKindSchema;
export const MarketplaceSkillStageSchema = skillStageIdSchema;
export const MarketplaceLibraryTypeSchema = catalogLibraryTypeSchema;
export type MarketplaceLibraryType = RecordOf<typeof MarketplaceLibraryTypeSchema>;

const refFields = { contentType: MarketplaceContentTypeSchema, id: communityIdSchema };

export const MarketplaceContentRefSchema = v.strictObject(refFields);
export type MarketplaceContentRef = RecordOf<typeof MarketplaceContentRefSchema>;

export const MarketplaceSetEnabledInputSchema = v.strictObject({
  ...refFields,
  enabled: v.boolean(),
});
export type MarketplaceSetEnabledInput = RecordOf<typeof MarketplaceSetEnabledInputSchema>;

export const MarketplaceLikeInputSchema = v.strictObject({ ...refFields, liked: v.boolean() });
export type MarketplaceLikeInput = RecordOf<typeof MarketplaceLikeInputSchema>;

export const MarketplaceListFilterSchema = v.strictObject({
  ...listFilterFields,
  contentType: v.optional(MarketplaceContentTypeSchema),
  kind: v.optional(MarketplaceSkillKindSchema),
  libraryType: v.optional(MarketplaceLibraryTypeSchema),
});
export type MarketplaceListFilter = RecordOf<typeof MarketplaceListFilterSchema>;

const detailFields = {
  ...publicationFields,
  coverUrl: v.string(),
  metadata: v.record(v.string(), v.unknown()),
};

export const MarketplaceContentSummarySchema = v.strictObject({
  contentType: MarketplaceContentTypeSchema,
  ...detailFields,
  ...listedFields,
  kind: v.exactOptional(MarketplaceSkillKindSchema),
  libraryType: v.exactOptional(MarketplaceLibraryTypeSchema),
  stageId: v.exactOptional(MarketplaceSkillStageSchema),
  itemCount: wholeNumberSchema(0),
  ownerAvatarUrl: v.string(),
});
export type MarketplaceContentSummary = RecordOf<typeof MarketplaceContentSummarySchema>;

export const MarketplaceContentPageSchema = pageSchema(MarketplaceContentSummarySchema);
export type MarketplaceContentPage = RecordOf<typeof MarketplaceContentPageSchema>;

export const MarketplaceSkillDetailSchema = v.strictObject({
  contentType: v.literal("skill"),
  ...detailFields,
  stageId: MarketplaceSkillStageSchema,
  kind: MarketplaceSkillKindSchema,
  libraryType: MarketplaceLibraryTypeSchema,
  content: v.string(),
});
export type MarketplaceSkillDetail = RecordOf<typeof MarketplaceSkillDetailSchema>;

export const MarketplaceLibraryDetailSchema = v.strictObject({
  contentType: v.literal("library"),
  ...detailFields,
  kind: MarketplaceSkillKindSchema,
  libraryType: MarketplaceLibraryTypeSchema,
  skills: v.pipe(
    v.array(MarketplaceSkillDetailSchema),
    v.maxLength(MARKETPLACE_LIBRARY_MAX_SKILLS),
  ),
});

export const MarketplaceGroupDetailSchema = v.strictObject({
  contentType: v.literal("group"),
  ...detailFields,
  items: v.pipe(
    v.array(MarketplaceContentSummarySchema),
    v.maxLength(MARKETPLACE_GROUP_MAX_MEMBERS),
  ),
});
export type MarketplaceGroupDetail = RecordOf<typeof MarketplaceGroupDetailSchema>;

const MarketplaceContentDetailSchema = v.variant("contentType", [
  MarketplaceSkillDetailSchema,
  MarketplaceLibraryDetailSchema,
  MarketplaceGroupDetailSchema,
]);
export type MarketplaceContentDetail = RecordOf<typeof MarketplaceContentDetailSchema>;

/** The bare reference to a summary or detail. */
export function contentRef({ contentType, id }: MarketplaceContentRef): MarketplaceContentRef {
  return { contentType, id };
}
