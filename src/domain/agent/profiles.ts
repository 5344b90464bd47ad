/*
 * Describes the agents for short stories, scripts and novels as constant data: their wording,
 * working steps, tools and resource limits. A profile is found by workspace type, and a proposed
 * list of tool names can then be checked against it. The check only answers yes or no; it neither
 * filters the list nor hands out tools.
 */
import type { MaterialKind, SkillKind } from "@/domain/catalog/kinds";
import { AGENT_MATERIAL_KINDS, AGENT_SKILL_KINDS } from "@/domain/catalog/resource-bindings";
import { areDistinct } from "@/domain/core/lists/distinct";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { BOOK_TOOLS, LONG_TOOLS, type WritingAgentToolName } from "./tools/names";

/** The library entries that an agent may see. */
export interface AgentResourceScope {
  readonly materialKinds: readonly MaterialKind[];
  readonly skillKinds: readonly SkillKind[];
}

/** What the agent of one kind of work is for, and the most that it may ever be given. */
export interface WritingAgentProfile {
  readonly version: 1;
  /**
   * Equals the key under which the profile stands in `WRITING_AGENT_PROFILES_V1`.
   */
  readonly id: WorkspaceType;
  readonly displayName: string;
  readonly responsibility: string;
  /**
   * The steps are in working order, from settling the constraints to writing, so their sequence
   * carries meaning.
   */
  readonly method: readonly string[];
  /**
   * An upper limit: a list of fewer tools, even none, still passes the check.
   */
  readonly supportedTools: readonly WritingAgentToolName[];
  readonly welcomePrompts: readonly string[];
  readonly maximumResourceScope: AgentResourceScope;
}

/**
 * All three profiles point to this one object, so a change here affects every agent.
 */
const EVERY_RESOURCE: AgentResourceScope = {
  materialKinds: AGENT_MATERIAL_KINDS,
  skillKinds: AGENT_SKILL_KINDS,
};

export const SHORT_AGENT_PROFILE_V1: WritingAgentProfile = {
  version: 1,
  id: "short",
  displayName: "短篇智能体",
  responsibility: "统一维护人物设计、动态剧情阶段、正文小节与每节结束时的人物状态。",
  method: [
    "读取用户约束、人物与已确认事实。",
    "明确作品的核心承诺、冲突与因果脊骨。",
    "沿作品当前定义的动态剧情阶段逐层细化。",
    "建立正文小节目录，写当前小节正文，并更新人物状态与接续点。",
  ],
  supportedTools: BOOK_TOOLS,
  welcomePrompts: [
    "帮我梳理人物的欲望、阻力和转变弧线。",
    "检查当前剧情阶段的因果链并提出修改提案。",
    "读取相邻小节后，继续写当前正文小节。",
  ],
  maximumResourceScope: EVERY_RESOURCE,
};

/**
 * Shares its tools and resource limits with the short story profile and differs in its wording. It
 * isn't exported, so other modules reach it through the record or the lookup function.
 */
const SCRIPT_AGENT_PROFILE_V1: WritingAgentProfile = {
  version: 1,
  id: "script",
  displayName: "剧本智能体",
  responsibility: "统一维护可表演、可拍摄、可调度的人物、动态剧情阶段与剧本正文。",
  method: [
    "明确制作、篇幅和格式约束。",
    "通过行为和视听信息建立人物。",
    "明确戏剧命题、主线、对抗与结局承诺。",
    "把剧情阶段拆成分集、场景链、节拍、信息披露和反转。",
    "建立剧集或分场目录，写成稿正文并更新人物状态。",
  ],
  supportedTools: BOOK_TOOLS,
  welcomePrompts: [
    "帮我把人物动机改成可表演、可拍摄的行动。",
    "检查当前场景链的冲突升级和信息披露。",
    "按剧本格式续写当前分场并更新人物状态。",
  ],
  maximumResourceScope: EVERY_RESOURCE,
};

/**
 * The one profile that uses `LONG_TOOLS`; the other two use `BOOK_TOOLS`.
 */
export const LONG_AGENT_PROFILE_V1: WritingAgentProfile = {
  version: 1,
  id: "long",
  displayName: "长篇智能体",
  responsibility: "统一维护世界观、人物设计、剧情设计、正文和连续性账本五个稳定根。",
  method: [
    "先确认作品约束、世界硬规则与人物。",
    "由全书故事线向分卷任务和剧情点逐层细化。",
    "设计故事事件、事件连接、叙事落点与伏笔触点。",
    "建立章卡并写当前章正文。",
    "仅在证据完整时提出单章或连续章节的连续性提交。",
  ],
  supportedTools: LONG_TOOLS,
  welcomePrompts: [
    "列出当前焦点附近的结构，帮我定位下一步。",
    "读取相关人物与剧情对象后，检查当前章的连续性。",
    "为一段连续章节预检连续性提交条件。",
  ],
  maximumResourceScope: EVERY_RESOURCE,
};

/**
 * The record type demands an entry for each workspace type, so the lookup below needs no fallback,
 * and a new type doesn't compile until it has a profile.
 */
export const WRITING_AGENT_PROFILES_V1: Readonly<Record<WorkspaceType, WritingAgentProfile>> = {
  short: SHORT_AGENT_PROFILE_V1,
  script: SCRIPT_AGENT_PROFILE_V1,
  long: LONG_AGENT_PROFILE_V1,
};

export function writingAgentProfileForWorkspace(workspaceType: WorkspaceType): WritingAgentProfile {
  return WRITING_AGENT_PROFILES_V1[workspaceType];
}

/** Where the open document of a short story or script belongs. */
export type BookStage = "character" | "plot" | "draft";

export function toolsAreSupportedByProfile(
  { supportedTools }: WritingAgentProfile,
  toolNames: readonly string[],
): boolean {
  // Widened to a set of strings so that arbitrary names can be looked up in it without a cast.
  const supported: ReadonlySet<string> = new Set(supportedTools);
  // A supported name given twice still fails, because the names must differ from each other as
  // well as be known.
  return areDistinct(toolNames) && toolNames.every((name) => supported.has(name));
}
