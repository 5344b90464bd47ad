/*
 * Picks the hint for the empty text box: a missing model outranks everything, then a library's
 * chat, and # is mentioned only with team mentions.
 */
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { LIBRARY_WORDS } from "@/ui/libraries/choices";

export function composerPlaceholder(
  hasModel: boolean,
  libraryDomain: CatalogDomain | undefined,
  teamMentions: boolean,
): string {
  if (!hasModel) return "先在自定义模型页完成配置…";
  if (libraryDomain) return `描述${LIBRARY_WORDS[libraryDomain].library}的创建、整理或修改需求…`;
  return teamMentions
    ? "描述创作目标，输入 / 调用技能，输入 @ 引用素材，输入 # 指派团队成员…"
    : "描述创作目标，输入 / 调用技能，输入 @ 引用素材…";
}
