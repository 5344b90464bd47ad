/*
 * Builds the tool that changes the text, the title or both of one entry, whether stored or still
 * pending. A call resolves the address to a single entry, checks that the run may write to it,
 * then works out and checks the new title and text. Refusals come back before anything is written.
 * After that the entry in the shared list is changed in place, and the mutation is made from it
 * and a copy of its former state.
 */
import { Type } from "typebox";
import type { AgentTool } from "@/agent/loop/tool";
import { textParameter } from "@/agent/toolkit/parameters";
import { LIBRARY_AGENT_ENTRY_MAX_CHARACTERS } from "@/domain/catalog/agent/limits";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import { groupedDigits } from "@/domain/core/text/grouped-digits";
import { defineTool, type LibraryToolResult } from "./definition";
import {
  ADDRESS_PARAMETERS,
  type EntryAddress,
  filterParameters,
  hasNamesake,
  resolveEntry,
} from "./lookup";
import { MAX_MUTATION_TITLE_LENGTH, mutationResult } from "./mutations";
import { rememberChange, type ToolScope } from "./scope";
import type { LibraryToolEntry } from "./state";
import { changeText, lacksBody, TEXT_CHANGE_PARAMETERS, type TextChange } from "./text-change";
import { DOMAIN_NOUNS, stageLabel } from "./wording";

type EditArguments = EntryAddress & TextChange & { readonly title?: string };

export function buildEditTool(scope: ToolScope): AgentTool {
  const { domain } = scope.workspace;
  const noun = DOMAIN_NOUNS[domain];
  return defineTool({
    name: `edit_${domain}_entry`,
    label: `编辑${noun}条目`,
    description: `编辑当前${noun}库中的一个条目。必须先 read/search；局部修改用 replace_fragments，追加用 append，明确整篇覆盖才用 replace。`,
    parameters: Type.Object({
      ...ADDRESS_PARAMETERS,
      stage_id: filterParameters(scope).stage_id,
      title: Type.Optional(textParameter(1, MAX_MUTATION_TITLE_LENGTH)),
      ...TEXT_CHANGE_PARAMETERS,
    }),
    executionMode: "sequential",
    run(args) {
      // The stage only narrows the search here and doesn't move the entry. There is no
      // `library_id` parameter, so a title that also exists in another library of the group needs
      // a stage or an `entry_id`.
      const found = resolveEntry(scope.entries, domain, args);
      if ("error" in found) return found.error;
      return accessRefusal(scope, found.entry, args) ?? editEntry(scope, found.entry, args);
    },
  });
}

/**
 * The order decides which reason the model gets: an unread entry of another library is first sent
 * to be read, and only then refused as read-only.
 */
function accessRefusal(
  { workspace: { domain }, seen, arriving }: ToolScope,
  entry: LibraryToolEntry,
  { mode }: EditArguments,
): string | undefined {
  const { title, entryId } = entry;
  // A quotation must fit anyway; who replaces the whole text must have seen it.
  if (!seen.has(entryId) || (mode === "replace" && arriving.has(entryId))) {
    return `未修改：请先调用 read_${domain}_entry 或 search_${domain}_entries 读取并确认「${title}」的当前内容。`;
  }
  if (!entry.isCurrentLibrary) {
    return `未修改：「${title}」来自同分组其它库《${entry.sourceLibraryTitle}》，只读；请先切换到该库再编辑。`;
  }
  if (entry.readOnly) return `未修改：「${title}」属于只读资料库。`;
  // The mutation replaces the whole text, so writing from a cut one would drop the part that
  // wasn't loaded.
  if (entry.truncated) {
    return `未修改：「${title}」超过本轮安全快照上限，无法在看不到完整原文时写入。`;
  }
  return undefined;
}

function editEntry(
  scope: ToolScope,
  entry: LibraryToolEntry,
  args: EditArguments,
): LibraryToolResult | string {
  const { domain } = scope.workspace;
  // A missing title keeps the old one. A blank one becomes an empty string, which `??` lets
  // through, so it is refused below and not silently ignored.
  const title = args.title?.trim() ?? entry.title;
  const isRenamed = title !== entry.title;
  if (title === "") return "未修改：title 不能为空。";
  // The schema counts characters, a mutation UTF-16 units.
  if (title.length > MAX_MUTATION_TITLE_LENGTH) return "未修改：title 最多 256 个字符。";
  // A new title is enough by itself; a title equal to the old one doesn't count as a change and
  // still needs a body.
  if (lacksBody(args) && !isRenamed) {
    return `未修改：${args.mode} 模式需要提供 body，或通过 title 修改标题。`;
  }
  const earlier = scope.earlierTexts.get(entry.documentId) ?? [];
  const changed = changeText(entry.content, args, "该条目", earlier);
  if ("refusal" in changed) return changed.refusal;
  const { text, change } = changed;
  if (!isRenamed && text === entry.content) return "文本和标题没有实际变化，无需提交修改。";
  if (text.length > LIBRARY_AGENT_ENTRY_MAX_CHARACTERS) {
    return `未修改：变更后正文共 ${groupedDigits(text.length)} 个字符，超过单条资料库快照上限 ${groupedDigits(LIBRARY_AGENT_ENTRY_MAX_CHARACTERS)}。`;
  }
  // The spread keeps the `entryId`, so the entry isn't taken for its own namesake when the new
  // title differs only in what `normalizedName` evens out.
  if (isRenamed && hasNamesake(scope.entries, { ...entry, title })) {
    return `未修改：栏目「${stageLabel(domain, entry.stageId)}」中已存在同名条目「${title}」。`;
  }

  // Has to be copied before the assignments, since they alter the object that the list holds and
  // the result needs the old title, text and revision.
  const before = { ...entry };
  rememberChange(scope, entry.documentId, entry.content, text);
  entry.title = title;
  entry.content = text;
  entry.revision = createShortWorkspaceContentRevision(text);
  const done = `已生成${DOMAIN_NOUNS[domain]}条目「${title}」的${change}变更`;
  return mutationResult(scope, entry, before, done);
}
