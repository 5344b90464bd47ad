// What the edit tools of all types of work share.
import { type Static, Type } from "typebox";
import { strictObject, textParameter } from "@/agent/toolkit/parameters";
import { joinPresent } from "@/agent/writing/prompts/lines";
import type { AgentEditChange } from "@/domain/agent/tools/intents";
import { areDistinct } from "@/domain/core/lists/distinct";
import { textStart } from "@/domain/core/text/cut-text";
import { refuse } from "./execution";

const WRITING_EDIT_SUMMARY_DESCRIPTION =
  "建议提供本次改动的一句话说明，会显示在审批卡上；可省略，省略或留空时系统根据目标和操作生成说明。";

export const editSummaryParameter = textParameter(0, 1000, WRITING_EDIT_SUMMARY_DESCRIPTION);

export const replacementsParameter = Type.Array(
  strictObject({ original_text: textParameter(1, 200_000), new_text: textParameter(0, 200_000) }),
  { minItems: 1, maxItems: 100 },
);

interface EditArguments {
  readonly content?: string;
  readonly replacements?: Static<typeof replacementsParameter>;
  readonly meta?: object;
}

const SUMMARY_TITLE_MAX_LENGTH = 800;

/** An empty content beside another change was filled in by habit. It is no wish to empty the text. */
export function withoutIdleContent<Arguments extends EditArguments>(
  args: Arguments,
): Arguments | Omit<Arguments, "content"> {
  const { content, ...others } = args;
  return content === "" && (args.replacements || args.meta) ? others : args;
}

/** Undefined for an edit that leaves the text as it is. */
export function textChange({ content, replacements }: EditArguments): AgentEditChange | undefined {
  if (content !== undefined) return { mode: "rewrite", content };
  if (!replacements) return undefined;
  if (!areDistinct(replacements.map(({ original_text }) => original_text))) {
    refuse("replacements 中的 original_text 不能重复；请加长原文，使每一项都唯一匹配一处。");
  }
  return {
    mode: "replace",
    replacements: replacements.map(({ original_text, new_text }) => ({
      originalText: original_text,
      replacementText: new_text,
    })),
  };
}

/** The line on the approval card: the model's own, or one made of what the edit does. */
export function resolveWritingEditSummary(
  summary: string | undefined,
  targetTitle: string,
  { content, replacements, meta }: EditArguments,
): string {
  const title = textStart(targetTitle, SUMMARY_TITLE_MAX_LENGTH);
  const verb = replacements ? "局部修改" : "更新";
  const changesText = content !== undefined || replacements;
  const parts = joinPresent([changesText && "内容", meta && "属性"], "及");
  return summary?.trim() || `${content === "" ? "清空" : verb}《${title}》的${parts}`;
}
