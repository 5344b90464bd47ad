/** The built-in subagents that manage libraries for a writing agent. */
export const BUILTIN_LIBRARY_MANAGER_IDS = {
  skill: "builtin:skill-manager",
  material: "builtin:material-manager",
} as const;

export const BUILTIN_LIBRARY_MANAGER_NAMES = {
  skill: "技能管理子智能体",
  material: "素材管理子智能体",
} as const;

/** When a manager may be called. The writing agent and the manager both get this text. */
export const LIBRARY_MANAGEMENT_INVOCATION_POLICY =
  "仅当用户主动要求或明确确认在当前作品绑定的技能库或素材库中创建、记录、优化、编辑内容时，才可调用对应管理子智能体。普通创作、查询、引用和使用技能不得触发；历史中已完成的管理请求不构成本次授权。用户已经明确要求时无需重复确认。目标库或创建内容不明确时先用 ask_user_question 询问；跳过且关键信息仍不足时停止依赖该信息的操作。不得自动创建库或修改绑定。";
