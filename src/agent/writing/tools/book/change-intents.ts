// Edits and deletes of what a short story or script holds already.
import {
  resolveWritingEditSummary,
  textChange,
  withoutIdleContent,
} from "@/agent/writing/tools/edits";
import { refuse, trimmedOrRefuse } from "@/agent/writing/tools/refusal";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { AgentEditChange } from "@/domain/agent/tools/intents";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import type { BookDeleteArguments, BookEditArguments } from "./contracts";
import { findBookEntry } from "./state";
import { type BookScope, resolveBookEditKind, resolveBookTarget, sectionNoun } from "./targets";

export function bookEditIntent(given: BookEditArguments, scope: BookScope): ToolIntentOf<"edit"> {
  const args: BookEditArguments = withoutIdleContent(given);
  const { content, replacements, meta } = args;
  if ([content, replacements, meta].filter((choice) => choice !== undefined).length !== 1) {
    refuse(
      'edit 必须且只能选择 content、replacements 或 meta。要清空正文，除对象与文档外只传 content="" 和 allow_overwrite_existing=true。',
    );
  }
  const kind = resolveBookEditKind(scope.state, args);
  const target = resolveBookTarget({ ...args, kind }, meta ? "structure" : "write", scope);
  for (const { original_text } of replacements ?? []) {
    trimmedOrRefuse(original_text, "original_text");
  }
  const change = textChange(args) ?? metadataChange(args);
  const ofSectionText = target.kind === "draft_section" && !meta;
  const suffix = ofSectionText ? ` · ${target.document === "body" ? "正文" : "人物状态"}` : "";
  return {
    tool: "edit",
    target,
    summary: resolveWritingEditSummary(args.summary, `${titleOf(target, scope)}${suffix}`, args),
    change,
    allowOverwrite: args.allow_overwrite_existing === true,
  };
}

export function bookDeleteIntent(
  args: BookDeleteArguments,
  scope: BookScope,
): ToolIntentOf<"delete"> {
  const { kind } = args;
  const { characterFormat } = scope.state;
  const target = resolveBookTarget(args, "structure", scope);
  if (kind === "character_overview" && characterFormat === "list") {
    refuse("当前人物为条目样式，请用 kind=character 和人物条目 id 删除具体人物。");
  }
  if (kind === "character" && characterFormat === "text") {
    refuse("当前人物为文本样式，请用 kind=character_overview、id=character_design 清空人物总稿。");
  }
  const section = sectionNoun(scope);
  const title = titleOf(target, scope);
  const summaries = {
    character_overview: "清空人物总稿内容，保留人物文本结构",
    character: `删除人物条目《${title}》及其文件`,
    plot_stage: `清空剧情阶段《${title}》的内容，保留剧情结构`,
    draft_section: `删除${section}《${title}》及其正文与人物状态文件`,
  };
  return { tool: "delete", target, summary: args.summary?.trim() || summaries[kind] };
}

function metadataChange({
  meta: { title, description, move } = {},
}: BookEditArguments): AgentEditChange {
  return {
    mode: "metadata",
    ...(title && { title: trimmedOrRefuse(title, "meta.title") }),
    ...(description && { description: trimmedOrRefuse(description, "meta.description") }),
    ...(move && { move }),
  };
}

function titleOf(target: WritingAgentTarget, { state }: BookScope): string {
  if (target.kind === "character_overview") return "人物概览";
  return findBookEntry(state, target)?.title ?? target.id;
}
