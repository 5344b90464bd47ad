/*
 * Builds the tool that lists entries with their stage, id and length, so that the model can
 * address one of them in a later call. The shared entries are filtered by stage and library, then
 * written as a header and a numbered line each. It only reads the scope and marks nothing as seen:
 * an entry known from this list alone can't be edited yet.
 */
import { Type } from "typebox";
import type { AgentTool } from "@/agent/loop/tool";
import { countWritingContentCharacters } from "@/domain/agent/tools/content-counts";
import { readableLibraries } from "@/domain/catalog/agent/snapshot";
import { defineTool } from "./definition";
import { type EntryFilter, filterEntries, filterParameters, isGroupMode } from "./lookup";
import type { ToolScope } from "./scope";
import type { LibraryToolEntry } from "./state";
import { DOMAIN_NOUNS, phrase, stageWithId } from "./wording";

export function buildListTool(scope: ToolScope): AgentTool {
  const { domain } = scope.workspace;
  const noun = DOMAIN_NOUNS[domain];
  return defineTool({
    name: `list_${domain}_entries`,
    label: `列出${noun}条目`,
    description: isGroupMode(scope)
      ? `列出当前${noun}库及同分组其它成员库中的条目名称、栏目、来源库、entry_id 和字数；可用 library_id 只看某一个成员库。写入仍只针对当前库。`
      : `列出当前${noun}库中的条目名称、栏目、entry_id 和字数；不会读取其它资料库。`,
    parameters: Type.Object(filterParameters(scope)),
    run: (filter) => listEntries(scope, filter),
  });
}

function listEntries(scope: ToolScope, filter: EntryFilter): string {
  const { domain, title, groupTitle, omittedEntryCount: omitted = 0 } = scope.workspace;
  const noun = DOMAIN_NOUNS[domain];
  const entries = filterEntries(scope.entries, filter);
  // The count is taken after filtering: of 12 entries with 3 in the requested stage, it says 3.
  // The omitted number is that of the whole snapshot, whatever the filter.
  const header = phrase(
    `${noun}库：《${title}》｜当前快照 ${entries.length} 条`,
    groupTitle &&
      isGroupMode(scope) &&
      `｜分组：《${groupTitle}》｜可读 ${readableLibraries(scope.workspace).length} 个成员库`,
    omitted > 0 && `｜另有 ${omitted} 条因容量限制未载入`,
  );
  const lines = entries.map((entry, at) => `${at + 1}. ${entryLine(scope, entry)}`);
  // Without entries the joined text is empty, and `||` puts the notice in its place.
  return `${header}\n\n${lines.join("\n") || `暂无${noun}条目。`}`;
}

function entryLine(scope: ToolScope, entry: LibraryToolEntry): string {
  const { isCurrentLibrary, sourceLibraryTitle, sourceLibraryId } = entry;
  return phrase(
    `${entry.title}｜栏目：${stageWithId(scope.workspace.domain, entry.stageId)}`,
    isGroupMode(scope) &&
      `｜来源库：${sourceLibraryTitle}（${sourceLibraryId}）｜${isCurrentLibrary ? "当前库" : "只读"}`,
    `｜entry_id=${entry.entryId}｜字数=${countWritingContentCharacters(entry.content)}`,
    entry.truncated && "｜正文已截断",
    entry.readOnly && isCurrentLibrary && "｜只读",
  );
}
