/*
 * Words the row of a web search or a page fetch: a label, a detail line and the list of sources.
 * Results reach the parsers as plain text; while a call runs, the label relies on its arguments
 * instead, which may be JSON that breaks off midway. webToolDetail asks webToolFailure first and
 * turns to webToolSources only when there is no failure text.
 */
import { WEB_SEARCH_TOOL_NAME } from "@/domain/agent/tools/names";
import { isRecord } from "@/domain/core/is-record";
import { clipText } from "@/domain/web-search/result-texts";
import {
  parseWebFetchSummary,
  parseWebSearchSummary,
  type WebSource,
} from "@/domain/web-search/tool-summaries";
import { hostOf } from "@/domain/web-search/urls";
import type { ToolStatus } from "./tool-status";

const LABEL_MAX_LENGTH = 40;
const FAILURE_MAX_LENGTH = 120;
const MAX_DETAIL_HOSTS = 3;

export function webToolLabel(
  toolName: string,
  status: ToolStatus,
  resultSummary = "",
  inputSummary = "",
): string {
  const label = toolName === WEB_SEARCH_TOOL_NAME ? searchLabel : fetchLabel;
  return label(status, resultSummary, inputSummary);
}

function searchLabel(status: ToolStatus, resultSummary: string, inputSummary: string): string {
  // A failed or stopped call returns before any parsing, so its result text never reaches the
  // label.
  if (status === "failed") return "联网搜索失败";
  if (status === "cancelled") return "联网搜索已停止";
  const summary = parseWebSearchSummary(resultSummary);
  // With || rather than ??, an empty query in the result also falls back to the one in the
  // arguments.
  const query = summary?.query || toolInputField(inputSummary, "query");
  const quoted = query ? `「${clipText(query, LABEL_MAX_LENGTH)}」` : "";
  if (status === "running") return `正在联网搜索${quoted}`;
  if (!summary) return `已联网搜索${quoted}`;
  // The closing bracket 」 already sets the dot apart, so a space is added only when there is no
  // query: "已联网搜索 · 0 条结果".
  return `已联网搜索${quoted || " "}· ${summary.resultCount} 条结果`;
}

function fetchLabel(status: ToolStatus, resultSummary: string, inputSummary: string): string {
  if (status === "failed") return "读取网页失败";
  if (status === "cancelled") return "读取网页已停止";
  const page = parseWebFetchSummary(resultSummary);
  const host = hostOf(page?.url ?? toolInputField(inputSummary, "url"));
  if (status === "running") return host ? `正在读取网页 ${host}` : "正在读取网页";
  // The page's title wins over its host; with neither, the empty name leaves the plain label.
  const name = clipText(page?.title || host || "", LABEL_MAX_LENGTH);
  return name ? `已读取网页 · ${name}` : "已读取网页";
}

/** Why the call failed, or the first hosts of its sources. */
export function webToolDetail(toolName: string, status: ToolStatus, resultSummary: string): string {
  const failure = webToolFailure(status, resultSummary);
  if (failure) return clipText(failure, FAILURE_MAX_LENGTH);
  const sources = webToolSources(toolName, status, resultSummary);
  // Returning [] drops an address without a host, and the Set keeps the first appearance of each:
  // a, a, b, c, d becomes a, b, c, d, of which three are shown.
  const hosts = new Set(sources.flatMap(({ url }) => hostOf(url) ?? []));
  return [...hosts].slice(0, MAX_DETAIL_HOSTS).join(" · ");
}

/**
 * A blank message counts as no failure text. webToolDetail then goes on to the sources, which are
 * empty for a failed call, so the detail is "".
 */
export function webToolFailure(status: ToolStatus, resultSummary: string): string | undefined {
  return (status === "failed" && resultSummary.trim()) || undefined;
}

export function webToolSources(
  toolName: string,
  status: ToolStatus,
  resultSummary: string,
): readonly WebSource[] {
  if (status !== "succeeded") return [];
  if (toolName === WEB_SEARCH_TOOL_NAME) return parseWebSearchSummary(resultSummary)?.results ?? [];
  const page = parseWebFetchSummary(resultSummary);
  // The title is never blank while there is an address: it falls back to the host, then to the
  // address itself.
  return page ? [{ title: page.title || hostOf(page.url) || page.url, url: page.url }] : [];
}

/** One string field of a tool's arguments, whose JSON text may have been cut short. */
function toolInputField(inputSummary: string, field: "query" | "url"): string | undefined {
  const input = parseJson(inputSummary);
  const parsed = isRecord(input) ? input[field] : undefined;
  // Text that does not parse as a whole can still hold the complete field, so it is searched for
  // directly.
  const value = typeof parsed === "string" ? parsed : stringFieldInText(inputSummary, field);
  return (typeof value === "string" && value.trim()) || undefined;
}

function stringFieldInText(text: string, field: string): unknown {
  const literal = new RegExp(String.raw`"${field}"\s*:\s*("(?:[^"\\]|\\.)*")`).exec(text)?.[1];
  return literal && parseJson(literal);
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // cut short, or not JSON
  }
}
