// What a web tool tells the app of its result, and the summary of it that the reply stores.
import * as v from "valibot";
import { WEB_FETCH_TOOL_NAME, WEB_SEARCH_TOOL_NAME } from "@/domain/agent/tools/names";
import type { RecordOf } from "@/domain/core/schema";
import { clipText, pageHeading, WEB_SEARCH_TITLE_MAX } from "./result-texts";

/** In UTF-16 units. */
const WEB_TOOL_SUMMARY_MAX = 4000;

const finite = v.pipe(v.number(), v.finite());
const call = { providerId: v.string(), cached: v.boolean(), callIndex: finite, callLimit: finite };
const source = { title: v.string(), url: v.string() };
const optionalText = v.exactOptional(v.string());

const searchDetailsSchema = v.object({
  kind: v.literal("web-search"),
  ...call,
  query: v.string(),
  results: v.array(
    v.object({
      ...source,
      siteName: optionalText,
      publishedAt: optionalText,
      snippet: optionalText,
    }),
  ),
});
export type WebSearchToolDetails = RecordOf<typeof searchDetailsSchema>;

const fetchDetailsSchema = v.object({
  kind: v.literal("web-fetch"),
  ...call,
  ...source,
  characters: finite,
  truncated: v.boolean(),
});
export type WebFetchToolDetails = RecordOf<typeof fetchDetailsSchema>;

export function webToolEventSummary(
  toolName: string,
  { details }: { readonly details: unknown },
): string | undefined {
  if (toolName === WEB_SEARCH_TOOL_NAME && isWebSearchToolDetails(details)) {
    return renderWebSearchSummary(details);
  }
  if (toolName === WEB_FETCH_TOOL_NAME && isWebFetchToolDetails(details)) {
    return renderWebFetchSummary(details);
  }
  return undefined;
}

function isWebSearchToolDetails(value: unknown): value is WebSearchToolDetails {
  return v.is(searchDetailsSchema, value);
}

function isWebFetchToolDetails(value: unknown): value is WebFetchToolDetails {
  return v.is(fetchDetailsSchema, value);
}

/** Holds whole sources only: half a URL would be a link to somewhere else. */
function renderWebSearchSummary({ query, results }: WebSearchToolDetails): string {
  let summary = `联网搜索：${clipText(query, WEB_SEARCH_TITLE_MAX)}\n共 ${results.length} 条结果。`;
  for (const [at, { title, url }] of results.entries()) {
    if (/\s/.test(url)) continue;
    const entry = `\n[${at + 1}] ${clipText(title, WEB_SEARCH_TITLE_MAX)}\n${url}`;
    if (summary.length + entry.length > WEB_TOOL_SUMMARY_MAX) break;
    summary += entry;
  }
  return summary;
}

function renderWebFetchSummary(details: WebFetchToolDetails): string {
  const heading = pageHeading(details);
  const summary = `${heading}\n来源：${details.url}`;
  return /\s/.test(details.url) || summary.length > WEB_TOOL_SUMMARY_MAX ? heading : summary;
}
