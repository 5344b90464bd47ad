/*
 * Builds the tool that edits the overview text of the run's library. A call turns down a truncated
 * overview or a missing body, has `changeText` work out the new text, and drops a result that is
 * unchanged or too long. Only then is the shared overview object changed in place, so the next
 * call starts from the new text.
 */
import { Type } from "typebox";
import type { AgentTool } from "@/agent/loop/tool";
import { LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS } from "@/domain/catalog/agent/limits";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import { groupedDigits } from "@/domain/core/text/grouped-digits";
import { defineTool, type LibraryToolResult } from "./definition";
import { overviewMutationResult } from "./mutations";
import { rememberChange, type ToolScope } from "./scope";
import { changeText, lacksBody, TEXT_CHANGE_PARAMETERS, type TextChange } from "./text-change";
import { DOMAIN_NOUNS, OVERVIEW_NOUNS, phrase } from "./wording";

export function buildEditOverviewTool(scope: ToolScope): AgentTool {
  const { domain } = scope.workspace;
  const subject = DOMAIN_NOUNS[domain] + OVERVIEW_NOUNS[domain];
  return defineTool({
    name: `edit_${domain}_library_overview`,
    label: `编辑${subject}`,
    description: `编辑当前${subject}。局部修改用 replace_fragments，追加用 append，明确整篇覆盖才用 replace；只提交待审阅变更。`,
    parameters: Type.Object(TEXT_CHANGE_PARAMETERS),
    executionMode: "sequential",
    run: (args) => editOverview(scope, subject, args),
  });
}

/** It needs no read first: the overview is part of the run's user message. */
function editOverview(
  scope: ToolScope,
  subject: string,
  args: TextChange,
): LibraryToolResult | string {
  const { overview } = scope;
  const { truncated, originalLength, documentId, content } = overview;
  // The mutation carries the whole text, so a write based on an incomplete copy would lose the
  // rest of the stored one.
  if (truncated) {
    return phrase(
      `未修改：当前${subject}超过本轮安全快照上限`,
      originalLength !== undefined && `（原文 ${groupedDigits(originalLength)} 字）`,
      "，无法在看不到完整原文时写入。",
    );
  }
  if (lacksBody(args)) return `未修改：${args.mode} 模式需要提供 body。`;
  const earlier = scope.earlierTexts.get(documentId) ?? [];
  const changed = changeText(content, args, "库介绍", earlier);
  if ("refusal" in changed) return changed.refusal;
  const { text, change } = changed;
  if (text === content) return "库介绍没有实际变化，无需提交修改。";
  if (text.length > LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS) {
    return `未修改：变更后正文共 ${groupedDigits(text.length)} 个字符，超过库介绍上限 ${groupedDigits(LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS)}。`;
  }

  // This copy has to be taken before the assignments below. `overviewMutationResult` reads the new
  // text from the scope and the old text and base revision from here; with the same object, both
  // would be equal.
  const before = { ...overview };
  rememberChange(scope, documentId, content, text);
  overview.content = text;
  // Becomes the base revision of the next overview edit in this run, so it must be renewed
  // together with the text.
  overview.revision = createShortWorkspaceContentRevision(text);
  return overviewMutationResult(scope, before, `已生成${subject}的${change}变更`);
}
