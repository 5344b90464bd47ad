import * as v from "valibot";
import { DEFAULT_PAGE_SIZE } from "@/domain/community/fields";
import {
  type AgentTeamMarketplaceDetail,
  AgentTeamMarketplaceDetailSchema,
  type AgentTeamMarketplaceListFilter,
  type AgentTeamMarketplacePage,
  AgentTeamMarketplacePageSchema,
  AgentTeamMarketplaceSettingsSchema,
  type AgentTeamMarketplaceSummary,
  AgentTeamMarketplaceSummarySchema,
  type AgentTeamUpload,
} from "@/domain/community/plaza/records";
import { QuillmereError } from "@/domain/core/app-error";
import {
  listedFieldsOf,
  PUBLISHED_FROM,
  pageFieldsOf,
  parseAnswer,
  publicationFieldsOf,
  queryText,
  type WireRecord,
  wireList,
  wireRecord,
} from "@/services/community/wire";

export function teamPath(id?: string, sub?: string): string {
  return ["/agent-teams", id && encodeURIComponent(id), sub].filter(Boolean).join("/");
}

export function teamFilterQuery(filter: AgentTeamMarketplaceListFilter): string {
  return queryText({
    q: filter.query,
    workspace_type: filter.workspaceType,
    status: filter.status,
    sort: filter.sort,
    page: filter.page ?? 1,
    page_size: filter.pageSize ?? DEFAULT_PAGE_SIZE,
  });
}

export function uploadBody({ title, overview, workspaceType, team }: AgentTeamUpload): WireRecord {
  return { title, overview, workspace_type: workspaceType, team, metadata: PUBLISHED_FROM };
}

export function normalizeTeamPage(raw: unknown): AgentTeamMarketplacePage {
  const wire = wireRecord(raw, "团队广场返回了无效的团队列表。");
  const items = wireList(wire.items, "团队广场分页列表缺少有效的条目。").map(normalizeTeamSummary);
  return parseAnswer(AgentTeamMarketplacePageSchema, { ...pageFieldsOf(wire), items });
}

export function normalizeTeamSummary(raw: unknown): AgentTeamMarketplaceSummary {
  const wire = wireRecord(raw, "团队广场返回了无效的团队摘要。");
  return parseAnswer(AgentTeamMarketplaceSummarySchema, {
    ...publicationFieldsOf(wire),
    ...listedFieldsOf(wire),
    workspaceType: wire.workspace_type,
    memberCount: wire.member_count,
  });
}

export function normalizeTeamDetail(raw: unknown): AgentTeamMarketplaceDetail {
  const { team } = wireRecord(raw, "团队广场返回了无效的团队详情。");
  if (!v.is(AgentTeamMarketplaceSettingsSchema, team)) {
    const message = "该团队使用了当前版本无法识别的配置，请更新 Quillmere 后再查看或安装。";
    throw new QuillmereError("protocol", message);
  }
  return parseAnswer(AgentTeamMarketplaceDetailSchema, { ...normalizeTeamSummary(raw), team });
}
