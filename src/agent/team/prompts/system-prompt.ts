/*
 * Assembles a child's system prompt from its own text, the run's constraints and the facts of the
 * run: what context it has, what it may not do, which tools it can use and how its reply is
 * returned. The child's own text comes first and the rule on the final reply last.
 */
import type { AgentTool } from "@/agent/loop/tool";
import { SUBAGENT_SUMMARY_MAX_LENGTH } from "@/domain/conversation/replies/subagent-events";

export interface PromptedSubagent {
  readonly id: string;
  readonly name: string;
  readonly systemPrompt: string;
  /** For a child that starts from the parent's conversation. */
  readonly contextMode?: "parent-snapshot";
}

type NamedTool = Pick<AgentTool, "name" | "label">;

/** The child's own prompt, then the facts of its run. Web tools get a section of their own later. */
export function buildSubagentSystemPrompt(
  { id, name, systemPrompt, contextMode }: PromptedSubagent,
  tools: readonly NamedTool[],
  requirements = "",
  extraNote?: string,
): string {
  // Requirements that are blank after trimming drop the section together with its heading.
  const constraints = requirements.trim();
  return [
    systemPrompt.trim(),
    ...(constraints ? ["", "【本轮不可编辑的写作约束】", constraints] : []),
    "",
    `【当前子智能体：${name} / ${id}】`,
    "【本轮运行事实】",
    contextMode === "parent-snapshot"
      ? "你继承了主智能体调用时的对话快照。历史工具结果仅供理解任务，不代表你拥有那些工具或已经读取过待编辑条目；必须使用自己的工具重新读取。"
      : "你由当前主智能体为一个明确子任务临时创建。本次运行使用全新上下文，不继承主对话历史。",
    "你不能创建或调用其它子智能体。",
    "你不能向用户提问：缺少用户的决定时，在最终回复中说明。",
    ...(extraNote ? [extraNote] : []),
    ...toolLines(tools),
    `你的最终回复会原样返回给主智能体，并计入主智能体的上下文（超过 ${SUBAGENT_SUMMARY_MAX_LENGTH} 字会被截断）。只写主智能体真正需要的信息，不要整段粘贴文件原文。`,
  ].join("\n");
}

/**
 * An empty list gets an explicit sentence, so the child answers in text instead of attempting a
 * call.
 */
function toolLines(tools: readonly NamedTool[]): readonly string[] {
  if (tools.length === 0) return ["本轮没有可用工具，只能返回文字结论。"];
  return [
    "本轮可用工具：",
    ...tools.map(({ name, label }) => `- ${name}（${label.trim() || name}）`),
    "没有出现在上面清单里的能力本轮不可用，不得声称已经执行。",
  ];
}
