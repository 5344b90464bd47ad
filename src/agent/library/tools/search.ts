import { Type } from "typebox";
import type { AgentTool } from "@/agent/loop/tool";
import { textParameter } from "@/agent/toolkit/parameters";
import { textFrom, textStart } from "@/domain/core/text/cut-text";
import { defineTool } from "./definition";
import { type EntryFilter, filterEntries, filterParameters, isGroupMode } from "./lookup";
import { markShown, type ToolScope } from "./scope";
import type { LibraryToolEntry } from "./state";
import { DOMAIN_NOUNS, phrase, stageLabel } from "./wording";

interface SearchArguments extends EntryFilter {
  readonly query: string;
  readonly max_matches?: number;
  readonly context_chars?: number;
}

const MAX_SEARCH_QUERY_CHARACTERS = 600;
const MIN_SEARCH_CONTEXT_CHARACTERS = 10;
const DEFAULT_SEARCH_CONTEXT_CHARACTERS = 80;
const MAX_SEARCH_CONTEXT_CHARACTERS = 500;
const DEFAULT_SEARCH_MATCHES = 10;
const MAX_SEARCH_MATCHES = 200;

export function buildSearchTool(scope: ToolScope): AgentTool {
  const { domain } = scope.workspace;
  const noun = DOMAIN_NOUNS[domain];
  return defineTool({
    name: `search_${domain}_entries`,
    label: `搜索${noun}条目`,
    description: isGroupMode(scope)
      ? `在当前${noun}库及同分组其它成员库的标题和正文中搜索文本，只返回命中位置与少量上下文；可用 library_id 限定范围。`
      : `在当前${noun}库的标题和正文中搜索文本，只返回命中位置与少量上下文。`,
    parameters: Type.Object({
      query: textParameter(1, MAX_SEARCH_QUERY_CHARACTERS),
      ...filterParameters(scope),
      max_matches: Type.Optional(Type.Integer({ minimum: 1, maximum: MAX_SEARCH_MATCHES })),
      context_chars: Type.Optional(
        Type.Integer({
          minimum: MIN_SEARCH_CONTEXT_CHARACTERS,
          maximum: MAX_SEARCH_CONTEXT_CHARACTERS,
        }),
      ),
    }),
    run: (args) => searchEntries(scope, args),
  });
}

function searchEntries(scope: ToolScope, args: SearchArguments): string {
  const query = args.query.trim();
  if (query === "") return "搜索文本不能为空。";
  const budget = args.max_matches ?? DEFAULT_SEARCH_MATCHES;
  const context = args.context_chars ?? DEFAULT_SEARCH_CONTEXT_CHARACTERS;
  const entries = filterEntries(scope.entries, args);
  const lines: string[] = [];
  let total = 0;
  for (const entry of entries) {
    if (total >= budget) break;
    const isInTitle = entry.title.toLowerCase().includes(query.toLowerCase());
    const offsets = offsetsOf(query, entry.content, budget - total);
    if (!isInTitle && offsets.length === 0) continue;
    markShown(scope, entry.entryId);
    total += offsets.length;
    lines.push("", phrase(heading(scope, entry), isInTitle && "｜标题命中"));
    for (const [at, offset] of offsets.entries()) {
      lines.push(`${at + 1}. ${hitText(entry.content, offset, offset + query.length, context)}`);
    }
    if (entry.truncated) lines.push("注意：该条目仅搜索了本轮可见的截断快照。");
  }
  if (lines.length === 0) return nothingFound(scope, entries, query);

  const { domain, title, omittedEntryCount: omitted = 0 } = scope.workspace;
  return [
    phrase(`${DOMAIN_NOUNS[domain]}库：《${title}》`, isGroupMode(scope) && "及同分组成员库"),
    `搜索：${query}`,
    ...lines,
    ...(omitted > 0 ? [`注意：另有 ${omitted} 条因容量限制未载入，未参与搜索。`] : []),
    "",
    `已返回 ${total} 处正文匹配。`,
  ].join("\n");
}

/** Ignores case; the matches don't overlap. */
function offsetsOf(query: string, content: string, most: number): number[] {
  const text = content.toLowerCase();
  const needle = query.toLowerCase();
  const offsets: number[] = [];
  let offset = text.indexOf(needle);
  while (offset >= 0 && offsets.length < most) {
    offsets.push(offset);
    offset = text.indexOf(needle, offset + query.length);
  }
  return offsets;
}

function heading(scope: ToolScope, entry: LibraryToolEntry): string {
  return phrase(
    `【${stageLabel(scope.workspace.domain, entry.stageId)}】${entry.title}（entry_id=${entry.entryId}）`,
    isGroupMode(scope) && `｜${entry.sourceLibraryTitle}`,
  );
}

function hitText(content: string, start: number, end: number, context: number): string {
  const { line, column } = lineColumnAt(content, start);
  const snippet = phrase(
    start > context && "…",
    textFrom(textStart(content, end + context), start - context),
    end + context < content.length && "…",
  );
  return `L${line}:C${column} chars ${start}-${end}\n${snippet}`;
}

function lineColumnAt(text: string, offset: number) {
  const before = text.slice(0, offset);
  return { line: before.split("\n").length, column: before.length - before.lastIndexOf("\n") };
}

function nothingFound(
  scope: ToolScope,
  searched: readonly LibraryToolEntry[],
  query: string,
): string {
  const { domain, omittedEntryCount: omitted = 0 } = scope.workspace;
  const someCut = searched.some(({ truncated }) => truncated);
  return phrase(
    `未在当前${DOMAIN_NOUNS[domain]}库`,
    isGroupMode(scope) && "及同分组成员库",
    (someCut || omitted > 0) && "可见快照",
    `中找到「${query}」。`,
    someCut && "存在截断条目，不能据此判断完整原文没有匹配。",
    omitted > 0 && `另有 ${omitted} 条因容量限制未载入。`,
  );
}
