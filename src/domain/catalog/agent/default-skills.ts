// The methods that the two library agents can load before the author has changed them.
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { LibraryAgentSkill } from "./settings";

/**
 * Calls `overviewSkill` while the module loads, which works because function declarations are
 * hoisted. The tool names in these texts are written out by hand, so renaming a tool means
 * changing them here as well as in the default prompts.
 */
export const DEFAULT_MATERIAL_LIBRARY_AGENT_SKILLS: readonly LibraryAgentSkill[] = [
  overviewSkill("material", "素材"),
  {
    id: "create-material",
    name: "创建一个素材",
    description: "在当前素材库中新建一条可检索、可复用的素材条目。",
    content: `目标：在当前素材库中新建一条主题明确、便于检索和复用的素材。

步骤：
1. 调用 list_material_entries 查看可用栏目和现有条目，避免重复创建。
2. 确定素材的主题、适用场景、关键事实，以及引用时的限制。
3. 调用 create_material_entry，提供 stage_id、title、name、description 和 body。工具会把 name 和 description 写入 Markdown 说明头部，不会写入 JSON 清单。
4. 主题明确即可创建，并如实保留用户提供的原文、事实和来源；只有缺少的信息会影响准确性或使用时才询问。`,
  },
  {
    id: "organize-material",
    name: "整理一个素材",
    description: "梳理并优化已有素材条目的结构、信息与可读性。",
    content: `目标：在不改变原意的前提下，让一条已有素材结构更清楚、信息更完整、更容易阅读。

步骤：
1. 调用 search_material_entries 或 list_material_entries 定位条目；无法确定是哪一条时先询问用户。
2. 调用 read_material_entry 读取条目的完整快照。
3. 调用 edit_material_entry 修改：优先用 replace_fragments 做局部调整，补充内容用 append。
4. 保留原有的主题、关键事实和使用限制，不要把分析过程写进正文。`,
  },
];

/**
 * Has the same three tasks as the material list, but the texts differ in substance: a skill's body
 * must hold a method to carry out, where a material keeps facts, source and original wording.
 */
export const DEFAULT_SKILL_LIBRARY_AGENT_SKILLS: readonly LibraryAgentSkill[] = [
  overviewSkill("skill", "技能"),
  {
    id: "create-skill",
    name: "创建一个技能",
    description: "在当前技能库中新建一条可复用的写作方法或检查清单。",
    content: `目标：在当前技能库中新建一条可以照着执行、能够反复使用的写作方法或检查清单。

步骤：
1. 调用 list_skill_entries 查看可用栏目和现有条目，避免重复创建。
2. 确定技能的适用场景、所需输入、执行步骤、检查标准和限制。
3. 调用 create_skill_entry，提供 stage_id、title、name、description 和 body；body 写实际的方法正文。
4. 核心目标明确即可创建，并说明你采用的合理假设；只有缺少的信息会影响技能的用途或正确性时才询问。`,
  },
  {
    id: "organize-skill",
    name: "整理一个技能",
    description: "梳理并优化已有技能条目的结构、步骤与质量标准。",
    content: `目标：在保留原有用途的前提下，让一条已有技能结构更清楚、步骤更可执行、质量标准更明确。

步骤：
1. 调用 search_skill_entries 或 list_skill_entries 定位条目。
2. 调用 read_skill_entry 读取条目全文。
3. 调用 edit_skill_entry 修改：优先用 replace_fragments 做局部调整，补充内容用 append。
4. 保留适用场景、步骤顺序、检查标准和限制，不要把技能压缩成空泛的口号。`,
  },
];

/**
 * Both lists share this text, with `domain` filling the tool names, as in
 * `edit_skill_library_overview`, and `noun` the prose. The id is the same for both domains, so it
 * identifies a skill only within one list, and a lookup needs the domain too.
 */
function overviewSkill(domain: CatalogDomain, noun: string): LibraryAgentSkill {
  return {
    id: "init-library-overview",
    name: "初始化库介绍",
    description: `为当前${noun}库撰写或完善库介绍、适用边界和索引说明。`,
    content: `目标：让人只读库介绍，就知道当前${noun}库收录什么、何时使用、到哪里查找。

步骤：
1. 调用 list_${domain}_entries 了解现有的栏目和条目。
2. 归纳本库的用途、适用场景、使用边界和组织方式。
3. 库介绍为空或已经过时，就撰写完整的介绍；否则只补充缺少的部分。
4. 调用 edit_${domain}_library_overview 提交，只写库介绍正文，不要夹带分析过程或操作说明。`,
  };
}
