/*
 * Builds the tool that answers with the text of one entry as the run's snapshot holds it. A call
 * resolves the address, marks the entry as shown and formats its details, content and a note if
 * the text was cut. The mark is what later lets the edit tool accept the entry, so a failed lookup
 * returns before it is set.
 */
import { Type } from "typebox";
import type { AgentTool } from "@/agent/loop/tool";
import { countWritingContentCharacters } from "@/domain/agent/tools/content-counts";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { groupedDigits } from "@/domain/core/text/grouped-digits";
import { defineTool } from "./definition";
import {
  ADDRESS_PARAMETERS,
  type EntryAddress,
  filterParameters,
  isGroupMode,
  resolveEntry,
} from "./lookup";
import { markShown, type ToolScope } from "./scope";
import type { LibraryToolEntry } from "./state";
import { DOMAIN_NOUNS, phrase, stageWithId } from "./wording";

export function buildReadTool(scope: ToolScope): AgentTool {
  const { domain } = scope.workspace;
  const noun = DOMAIN_NOUNS[domain];
  return defineTool({
    name: `read_${domain}_entry`,
    label: `读取${noun}条目`,
    description: isGroupMode(scope)
      ? `按 entry_id 或精确标题读取当前${noun}库或同分组其它成员库中的一个条目全文；可用 Catalog 裸 entry_id，跨库时建议同时传 library_id；也兼容 list 返回的 libraryId/entryId。`
      : `按 entry_id 或精确标题读取当前${noun}库中的一个条目全文；重名时必须补充栏目或 entry_id。`,
    parameters: Type.Object({ ...ADDRESS_PARAMETERS, ...filterParameters(scope) }),
    run: (address) => readEntry(scope, address),
  });
}

function readEntry(scope: ToolScope, address: EntryAddress): string {
  const { workspace, entries } = scope;
  const { domain, omittedEntryCount: omitted = 0 } = workspace;
  const found = resolveEntry(entries, domain, address);
  // The wanted entry may be among those that weren't loaded, so the error mentions them. The note
  // is also added when several entries matched.
  if ("error" in found) {
    return phrase(
      found.error,
      omitted > 0 && `\n注意：当前快照另有 ${omitted} 条因容量限制未载入。`,
    );
  }
  // An entry not seen before also goes into `arriving`, so a full replace sent in the same reply
  // is refused: the model hasn't had this text yet.
  markShown(scope, found.entry.entryId);
  return entryText(domain, found.entry);
}

/**
 * The content is passed on unaltered, so fragments for an edit can be quoted from it. The
 * placeholder for an empty text isn't part of the entry.
 */
function entryText(domain: CatalogDomain, entry: LibraryToolEntry): string {
  const { sourceLibraryTitle: library, isCurrentLibrary, content } = entry;
  return [
    `${DOMAIN_NOUNS[domain]}库：《${library}》${isCurrentLibrary ? "（当前库）" : "（同分组只读）"}`,
    `条目：${entry.title}`,
    `栏目：${stageWithId(domain, entry.stageId)}`,
    `entry_id：${entry.entryId}`,
    `document_id：${entry.documentId}`,
    `当前字数：${groupedDigits(countWritingContentCharacters(content))}`,
    `版本：${entry.revision}`,
    ...(isCurrentLibrary ? [] : [`来源：同分组成员库《${library}》（只读）`]),
    "",
    content || "该条目暂无正文。",
    ...(entry.truncated ? ["", truncationNote(entry)] : []),
  ].join("\n");
}

/**
 * The length given here is in UTF-16 units and can differ from the count further up, which another
 * function makes. If the original length is unknown, a word for "more" takes the place of the
 * number.
 */
function truncationNote({ content, originalLength }: LibraryToolEntry): string {
  const whole = originalLength === undefined ? "更多" : groupedDigits(originalLength);
  return `注意：本轮只提供前 ${groupedDigits(content.length)} 个字符，原文共 ${whole} 个字符；该条目不可由智能体写入。`;
}
