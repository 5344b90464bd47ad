/*
 * Holds the wording for members and their draw settings, and derives the badges and the model line
 * of a member's card. The derived texts follow what takes effect rather than what is stored: a
 * search setting on a member without tools is left out.
 */
import { SUBAGENT_DRAW_MAX_COUNT } from "@/domain/conversation/replies/subagent-events";
import { activeSubagentDraw, type SubagentDefinition } from "@/domain/teams/members";

export type SubagentAgentMode = SubagentDefinition["agentMode"];

export const SUBAGENT_AGENT_MODES = ["standard", "pure-read", "pure-bare"] as const;

/**
 * The `Record` type makes a missing label for an agent mode a type error.
 */
export const SUBAGENT_AGENT_MODE_LABELS: Readonly<Record<SubagentAgentMode, string>> = {
  standard: "常规",
  "pure-read": "纯净·只读",
  "pure-bare": "纯净·无工具",
};

export const SUBAGENT_WEB_SEARCH_LABELS = {
  inherit: "跟随主智能体",
  on: "一直开启",
  off: "一直关闭",
} as const;

export const DRAW_COPY = {
  mode: "抽卡模式",
  count: "抽卡次数",
  countFixed: "固定次数",
  countAuto: "自动（按需）",
  selection: "选择方式",
  manual: "手动",
  auto: "自动",
  evaluator: "评估助手",
  rules: "评估规则",
  restoreDefault: "恢复默认",
} as const;

export interface MemberBadge {
  /**
   * Serves as the React key on the card, so a member may have at most one badge of each kind.
   */
  readonly id: "disabled" | "mode" | "search" | "draw";
  readonly label: string;
  readonly accessibilityLabel: string;
}

/** A member without tools has no web tools either. */
export function memberCanSearch({ agentMode }: SubagentDefinition): boolean {
  return agentMode !== "pure-bare";
}

/**
 * Badges mark departures from the plain case, in fixed order: disabled, mode, search, draw. An
 * enabled standard member without forced search or active drawing gets none.
 */
export function memberBadges(member: SubagentDefinition): readonly MemberBadge[] {
  const badges: MemberBadge[] = [];
  const add = (id: MemberBadge["id"], label: string, accessibilityLabel: string) =>
    badges.push({ id, label, accessibilityLabel });
  const mode = SUBAGENT_AGENT_MODE_LABELS[member.agentMode];
  const draw = activeSubagentDraw(member);

  if (!member.enabled) add("disabled", "已停用", "成员已停用");
  if (member.agentMode !== "standard") add("mode", mode, `运行模式：${mode}`);
  if (member.webSearchMode === "on" && memberCanSearch(member))
    add("search", "联网", "联网：一直开启");
  // Checked first because automatic settings still carry a `count`, which would otherwise show as
  // fixed.
  if (draw?.countMode === "auto") {
    add("draw", "抽卡·自动", `抽卡模式：主智能体按需决定份数，最多 ${SUBAGENT_DRAW_MAX_COUNT} 份`);
  } else if (draw) {
    add("draw", `抽卡×${draw.count}`, `抽卡模式：每次委派生成 ${draw.count} 份结果`);
  }
  return badges;
}

/**
 * Names search only when it is "off"; "on" has a badge, and "inherit" is not mentioned.
 */
export function memberModelSummary(member: SubagentDefinition): string {
  const model = member.modelMode === "custom" ? "独立模型" : "跟随主智能体模型";
  return member.webSearchMode === "off" && memberCanSearch(member)
    ? `${model} · 联网：一直关闭`
    : model;
}

/** Tells the evaluator's controls and problems from the member's. */
export function scoped(scope: string, text: string): string {
  return scope === "" ? text : `${scope}：${text}`;
}
