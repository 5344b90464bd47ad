// The service's snake_case records as the fields of the app's. A schema checks the result.
import * as v from "valibot";
import { type MarketplaceUser, MarketplaceUserSchema } from "@/domain/community/account";
import { type MarketplaceLikeResult, MarketplaceLikeResultSchema } from "@/domain/community/fields";
import { QuillmereError } from "@/domain/core/app-error";
import { isRecord } from "@/domain/core/is-record";
import { parse, type Schema } from "@/domain/core/schema";

export type WireRecord = Readonly<Record<string, unknown>>;

/** Sent with every publication. */
export const PUBLISHED_FROM = { source: "quillmere-mobile" } as const;

/** Stops at the first issue: a hostile answer holds millions, and listing them takes seconds. */
export function parseAnswer<T>(schema: Schema<T>, value: unknown): T {
  return parse(v.config(schema, { abortEarly: true }), value);
}

export function wireRecord(value: unknown, refusal: string): WireRecord {
  if (!isRecord(value)) throw new QuillmereError("protocol", refusal);
  return value;
}

export function wireList(value: unknown, refusal: string): readonly unknown[] {
  if (!Array.isArray(value)) throw new QuillmereError("protocol", refusal);
  return value;
}

export function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** Leaves out the fields that hold no text. */
export function presentTexts(fields: WireRecord): WireRecord {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => textOf(value) !== ""));
}

export function normalizeUser(raw: unknown): MarketplaceUser {
  const wire = wireRecord(raw, "技能广场返回了无效的用户信息。");
  return parseAnswer(MarketplaceUserSchema, {
    id: wire.id,
    username: wire.username,
    displayName: textOf(wire.display_name) || wire.username,
    avatarUrl: textOf(wire.avatar_url),
    bio: textOf(wire.bio),
    createdAt: wire.created_at,
    ...presentTexts({ email: wire.email, emailVerifiedAt: wire.email_verified_at }),
  });
}

export function normalizeLike(raw: unknown): MarketplaceLikeResult {
  const { liked, like_count: likeCount } = isRecord(raw) ? raw : {};
  return parseAnswer(MarketplaceLikeResultSchema, { liked, likeCount });
}

export function publicationFieldsOf(wire: WireRecord) {
  return {
    id: wire.id,
    title: wire.title,
    overview: textOf(wire.overview),
    version: wire.version,
    visibility: wire.visibility,
    status: wire.status,
    downloadCount: wire.download_count,
    createdAt: wire.created_at,
    updatedAt: wire.updated_at,
    ...presentTexts({ ownerUserId: wire.owner_user_id, publishedAt: wire.published_at }),
  };
}

export function listedFieldsOf(wire: WireRecord) {
  return {
    enabled: wire.enabled === true,
    likeCount: wire.like_count,
    likedByMe: wire.liked_by_me === true,
    ownerUsername: textOf(wire.owner_username),
    ownerName: textOf(wire.owner_name),
    ...presentTexts({ deletedAt: wire.deleted_at, purgeAt: wire.purge_at }),
  };
}

export function pageFieldsOf({ page, page_size, total, total_pages }: WireRecord) {
  return { page, pageSize: page_size, total, totalPages: total_pages };
}

/** "?a=1&b=2", in the given order and without the empty values. */
export function queryText(fields: Readonly<Record<string, string | number | undefined>>): string {
  const given = Object.entries(fields).filter(([, value]) => value !== undefined && value !== "");
  return `?${new URLSearchParams(given.map(([name, value]) => [name, String(value)]))}`;
}
