import type { MarketplaceContentRef } from "@/domain/community/marketplace/content";

/** An id is unique only within its content type. */
export function contentKey({ contentType, id }: MarketplaceContentRef): string {
  return `${contentType}:${id}`;
}
