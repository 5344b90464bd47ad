export function composerPlaceholder(hasModel: boolean, teamMentions: boolean): string {
  if (!hasModel) return "先在自定义模型页完成配置…";
  return teamMentions
    ? "描述创作目标，输入 / 调用技能，输入 @ 引用素材，输入 # 指派团队成员…"
    : "描述创作目标，输入 / 调用技能，输入 @ 引用素材…";
}
