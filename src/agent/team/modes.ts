/*
 * Defines what each agent mode means for a member: which tools it keeps, what its own prompt says
 * about the limits, and how the calling agent sees it described. The tool filter and the texts
 * must agree, since a prompt that promised a filtered tool would mislead the model.
 */
import type { AgentTool } from "@/agent/loop/tool";
import { agentToolsOfKind } from "@/domain/agent/tools/names";
import type { SubagentDefinition } from "@/domain/teams/members";
import type { SubagentEntry } from "@/domain/teams/subagent-call";

export type SubagentAgentMode = SubagentDefinition["agentMode"];

const PURE_READ_TOOL_NAMES = agentToolsOfKind("read", "material", "web");
export const WORKSPACE_WRITE_TOOL_NAMES = agentToolsOfKind("write");

/**
 * "standard" is listed with undefined so that each mode has a key; its note and label then come
 * out as undefined.
 */
const PURE_MODE_TEXTS = {
  standard: undefined,
  "pure-read": {
    note: "你运行在纯净·只读模式：可以读取作品与素材，但没有任何写入工具，不能修改作品。把成果以文字形式写进交接摘要交给主智能体。",
    label: "［纯净·只读：可读取作品与素材，不能修改作品］",
  },
  "pure-bare": {
    note: "你运行在纯净·无工具模式：看不到作品、素材和主对话，只能依据主智能体在任务里给出的内容工作。信息不足时在回复中说明缺什么，不要编造作品内容。",
    label: "［纯净·无工具：看不到作品与素材，task 中须写全所需原文与要求］",
  },
};

export function subagentAgentMode(entry: SubagentEntry): SubagentAgentMode {
  // Entries that aren't members have no mode setting and count as standard.
  return entry.kind === "member" ? entry.definition.agentMode : "standard";
}

export function applySubagentAgentMode(
  tools: readonly AgentTool[],
  mode: SubagentAgentMode,
): readonly AgentTool[] {
  if (mode === "standard") return tools;
  // An allow list: a tool whose name isn't of a read, material or web kind is dropped, so a new
  // tool stays out of pure-read until it is classed. The remaining mode, pure-bare, gets nothing.
  return mode === "pure-read" ? tools.filter(({ name }) => PURE_READ_TOOL_NAMES.has(name)) : [];
}

/** For the member's own prompt. */
export function subagentModeNote(mode: SubagentAgentMode): string | undefined {
  return PURE_MODE_TEXTS[mode]?.note;
}

/** For the list of members that the calling agent reads. */
export function subagentModeLabel(mode: SubagentAgentMode): string | undefined {
  return PURE_MODE_TEXTS[mode]?.label;
}
