// What the records of the skill marketplace and of the team plaza have in common.
import * as v from "valibot";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";

export const DEFAULT_PAGE_SIZE = 20;
const MAX_PAGE_SIZE = 200;

export const communityIdSchema = trimmedTextSchema(1, 512);
export const pageNumberSchema = wholeNumberSchema(1, 1_000_000);

const MarketplaceStatusSchema = v.picklist([
  "draft",
  "pending",
  "published",
  "rejected",
  "archived",
  "deleted",
]);
export type MarketplaceStatus = RecordOf<typeof MarketplaceStatusSchema>;

const MarketplaceSortSchema = v.picklist(["latest", "popular", "downloads", "likes"]);
export type MarketplaceSort = RecordOf<typeof MarketplaceSortSchema>;

export const MarketplaceLikeResultSchema = v.strictObject({
  liked: v.boolean(),
  likeCount: wholeNumberSchema(0),
});
export type MarketplaceLikeResult = RecordOf<typeof MarketplaceLikeResultSchema>;

export const listFilterFields = {
  query: v.optional(trimmedTextSchema(0, 256)),
  status: v.optional(MarketplaceStatusSchema),
  sort: v.optional(MarketplaceSortSchema),
  page: v.optional(pageNumberSchema),
  pageSize: v.optional(wholeNumberSchema(1, MAX_PAGE_SIZE)),
};

export const publicationFields = {
  id: communityIdSchema,
  ownerUserId: v.exactOptional(communityIdSchema),
  title: workspaceTitleSchema,
  overview: v.string(),
  version: wholeNumberSchema(1),
  visibility: v.picklist(["private", "unlisted", "public"]),
  status: MarketplaceStatusSchema,
  downloadCount: wholeNumberSchema(0),
  publishedAt: v.exactOptional(workspaceTimestampSchema),
  createdAt: workspaceTimestampSchema,
  updatedAt: workspaceTimestampSchema,
};

/** What a publication has besides, when it stands in a list. */
export const listedFields = {
  /** Whether its owner lets it be shown. */
  enabled: v.boolean(),
  likeCount: wholeNumberSchema(0),
  likedByMe: v.boolean(),
  ownerUsername: v.string(),
  ownerName: v.string(),
  deletedAt: v.exactOptional(workspaceTimestampSchema),
  purgeAt: v.exactOptional(workspaceTimestampSchema),
};

export function pageSchema<Item extends v.GenericSchema>(item: Item) {
  return v.strictObject({
    items: v.pipe(v.array(item), v.maxLength(MAX_PAGE_SIZE)),
    page: wholeNumberSchema(1),
    pageSize: wholeNumberSchema(1, MAX_PAGE_SIZE),
    total: wholeNumberSchema(0),
    totalPages: wholeNumberSchema(0),
  });
}

/** The service may send nine fraction digits, which not every engine parses. */
export function parseServiceTime(time: string): number {
  return Date.parse(time.replace(/(\.\d{3})\d+/, "$1"));
}
