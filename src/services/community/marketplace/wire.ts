/*
 * Translates between the marketplace's snake_case wire format and the domain types, in both
 * directions. The path and body builders serve requests; the normalisers take answers, rename
 * their fields and have a domain schema judge the result. `normalizeDetailBase` supplies the
 * fields that summaries and details share. Lists are normalised item by item, so one bad item
 * rejects the whole answer.
 */
import { DEFAULT_PAGE_SIZE } from "@/domain/community/fields";
import {
  type MarketplaceContentDetail,
  type MarketplaceContentPage,
  MarketplaceContentPageSchema,
  type MarketplaceContentRef,
  MarketplaceContentRefSchema,
  type MarketplaceContentSummary,
  MarketplaceContentSummarySchema,
  type MarketplaceContentType,
  MarketplaceGroupDetailSchema,
  MarketplaceLibraryDetailSchema,
  type MarketplaceListFilter,
  type MarketplaceSkillDetail,
  MarketplaceSkillDetailSchema,
} from "@/domain/community/marketplace/content";
import type {
  MarketplacePublishGroupLibrary,
  MarketplacePublishInput,
} from "@/domain/community/marketplace/publish-draft";
import { isRecord } from "@/domain/core/is-record";
import { parse } from "@/domain/core/schema";
import {
  listedFieldsOf,
  PUBLISHED_FROM,
  pageFieldsOf,
  parseAnswer,
  presentTexts,
  publicationFieldsOf,
  queryText,
  textOf,
  type WireRecord,
  wireList,
  wireRecord,
} from "@/services/community/wire";

/**
 * Used for publishing only; reading, switching and deleting go through "/skill-content" in
 * `refPath`.
 */
const COLLECTIONS = { skill: "/skills", library: "/skill-libraries", group: "/skill-groups" };

/**
 * Page and page size are always given a value, while the other filters are handed to `queryText`
 * even when undefined.
 */
export function listPath(filter: MarketplaceListFilter): string {
  return `/skill-content${queryText({
    page: filter.page ?? 1,
    page_size: filter.pageSize ?? DEFAULT_PAGE_SIZE,
    q: filter.query,
    content_type: filter.contentType,
    kind: filter.kind,
    library_type: filter.libraryType,
    status: filter.status,
    sort: filter.sort,
  })}`;
}

/**
 * Parses the reference again, so a bad type or id throws before a path exists. The id is encoded
 * to stay one segment: the skill "a/b" gives "/skill-content/skill/a%2Fb".
 */
export function refPath({ contentType, id }: MarketplaceContentRef): string {
  const ref = parse(MarketplaceContentRefSchema, { contentType, id });
  return `/skill-content/${ref.contentType}/${encodeURIComponent(ref.id)}`;
}

/** With an id, of a new version. */
export function publishPath(contentType: MarketplaceContentType, id?: string): string {
  // For a group, this gives "/skill-groups" without an id and "/skill-groups/7" with the id "7".
  return COLLECTIONS[contentType] + (id === undefined ? "" : `/${encodeURIComponent(id)}`);
}

/**
 * Skills and libraries each have one body form, while a group has two: whole libraries sent
 * inline, or references to items by type and id. The order of the tests matters, because the last
 * two lines rely on only groups being left.
 */
export function requestBody(draft: MarketplacePublishInput): WireRecord {
  const common = { title: draft.title, overview: draft.overview, metadata: PUBLISHED_FROM };
  if (draft.contentType === "skill") {
    const { stageId, kind, libraryType, content } = draft;
    return { ...common, stage_id: stageId, kind, library_type: libraryType, content };
  }
  // `libraryBody` repeats the title and overview with the same values and has no metadata, so the
  // common metadata survives the spread.
  if (draft.contentType === "library") return { ...common, ...libraryBody(draft) };
  // Both group forms have the same content type, so the presence of `libraries` tells them apart.
  if ("libraries" in draft) return { ...common, libraries: draft.libraries.map(libraryBody) };
  const items = draft.items.map(({ contentType, id }) => ({ item_type: contentType, item_id: id }));
  return { ...common, items };
}

function libraryBody(library: MarketplacePublishGroupLibrary): WireRecord {
  const { title, overview, kind, libraryType } = library;
  // A text inside a library is sent as `body`, whereas a skill published alone sends it as
  // `content`.
  const entries = library.entries.map((entry) => ({
    stage_id: entry.stageId,
    title: entry.title,
    body: entry.content,
  }));
  return { title, overview, kind, library_type: libraryType, entries };
}

export function normalizeContentPage(raw: unknown): MarketplaceContentPage {
  const wire = wireRecord(raw, "技能广场返回了无效的分页列表。");
  // The items are normalised before the page is parsed, so the page schema sees domain names, not
  // wire names.
  const items = wireList(wire.items, "技能广场分页列表缺少有效的 items。").map(normalizeSummary);
  return parseAnswer(MarketplaceContentPageSchema, { ...pageFieldsOf(wire), items });
}

export function normalizeSummary(raw: unknown): MarketplaceContentSummary {
  const wire = wireRecord(raw, "技能广场返回了无效的内容摘要。");
  return parseAnswer(MarketplaceContentSummarySchema, {
    contentType: wire.content_type,
    ...normalizeDetailBase(wire),
    ...listedFieldsOf(wire),
    ...presentTexts({ kind: wire.kind, libraryType: wire.library_type, stageId: wire.stage_id }),
    itemCount: wire.item_count,
    ownerAvatarUrl: textOf(wire.owner_avatar_url),
  });
}

/**
 * The type comes from the request, not from the answer, so the answer has to fit the schema of
 * what was asked for. Skills in a library go through the same function as a skill read alone and
 * get the same shape.
 */
export function normalizeDetail(
  contentType: MarketplaceContentType,
  raw: unknown,
): MarketplaceContentDetail {
  if (contentType === "skill") return normalizeSkillDetail(raw);
  // An answer that isn't a record is treated as an empty one, which leaves the verdict to the
  // checks below.
  const wire = isRecord(raw) ? raw : {};
  const base = { contentType, ...normalizeDetailBase(wire) };
  if (contentType === "group") {
    const items = wireList(wire.items, "技能组成员格式无效。").map(normalizeSummary);
    return parseAnswer(MarketplaceGroupDetailSchema, { ...base, items });
  }
  return parseAnswer(MarketplaceLibraryDetailSchema, {
    ...base,
    kind: wire.kind,
    libraryType: wire.library_type,
    skills: wireList(wire.skills, "技能库条目格式无效。").map(normalizeSkillDetail),
  });
}

function normalizeSkillDetail(raw: unknown): MarketplaceSkillDetail {
  const wire = wireRecord(raw, "技能广场返回了无效的单技能详情。");
  return parseAnswer(MarketplaceSkillDetailSchema, {
    contentType: "skill",
    ...normalizeDetailBase(wire),
    stageId: wire.stage_id,
    kind: wire.kind,
    libraryType: wire.library_type,
    content: textOf(wire.content),
  });
}

/**
 * Metadata of the wrong shape is replaced by an empty record, so it doesn't cost the user the
 * whole item.
 */
function normalizeDetailBase(wire: WireRecord) {
  return {
    ...publicationFieldsOf(wire),
    coverUrl: textOf(wire.cover_url),
    metadata: isRecord(wire.metadata) ? wire.metadata : {},
  };
}
