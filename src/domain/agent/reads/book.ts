import type { WritingAgentTarget } from "@/domain/agent/targets";
import { writingReadContentCountLine } from "@/domain/agent/tools/content-counts";
import type { AgentToolResultDetails } from "@/domain/agent/tools/results";

/** What a model receives when it reads one document of a short story or script. */
export function formatBookReadResult(
  target: WritingAgentTarget,
  text: string,
  details: AgentToolResultDetails,
): string {
  // The whole draft arrives formatted, section by section.
  if (details.kind !== "read" || target.kind === "draft") return text;
  return [
    `【${details.title}】`,
    `kind: ${target.kind}`,
    `id: ${target.id}`,
    ...("document" in target ? [`document: ${target.document}`] : []),
    formatBookDocumentBody(target, text, !details.complete),
  ].join("\n");
}

export function formatBookDocumentBody(
  target: WritingAgentTarget,
  content: string,
  truncated = false,
): string {
  const body = bookDocumentBody(target, content);
  const state = /\S/.test(body) ? `已有内容\n\n${body}` : "为空\n\n（正文为空）";
  return `${writingReadContentCountLine(body, truncated)}\n正文状态：${state}`;
}

/** The heading keeps its words when the object is renamed. */
const GENERATED_HEADING = /^# [^\n]*\n\n$/;

/** A new document of any work holds a generated heading and nothing else: that counts as empty. */
export function bookDocumentBody(target: WritingAgentTarget, content: string): string {
  const isPlain =
    target.workspaceType !== "long" && (target.kind === "draft" || target.kind === "character");
  return !isPlain && GENERATED_HEADING.test(content) ? "" : content;
}

export function sectionTitleOf(characterStateTitle: string): string {
  return characterStateTitle.replace(/ · 人物状态$/, "");
}
