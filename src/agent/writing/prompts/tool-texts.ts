// What the model is told of tools and parameters that all three types of work share.

export const WRITING_SUMMARY_PARAM_DESCRIPTION = "本次改动的一句话说明，会显示在审批卡上。";

export const WRITING_CONTENT_PARAM_DESCRIPTION =
  '目标对象自身的正式正文；传入空字符串（content=""）表示清空目标正文，保留对象；创建时表示初始正文为空。' +
  "不得混入标题、分析过程、操作说明或聊天回复。";

export const WRITING_DRAFT_SECTION_RENAME_GUIDANCE =
  '只改小节或剧集名称时，使用 edit({"kind":"draft_section","id":"<稳定小节 id>","meta":{"title":"新标题"}})。' +
  "id 必须来自作品目录或工具返回值；无需 document，也不要传 content 或 replacements。";

const WRITING_APPEND_GUIDANCE =
  "在末尾续写时，original_text 取原文最后一句，new_text 为这一句加上续写的内容。";

export const WRITING_EDIT_CONTENT_GUIDANCE =
  "按修改范围选择参数：空白目标直接用 content 写入；用户明确要求对目标全文进行“内容重制”“整篇重写”或“重新生成”时，先用 read 完整读取目标，再在同一次 edit 调用中传入 content=重制后的完整正文、allow_overwrite_existing=true；建议提供 summary，省略时系统生成改动说明。" +
  "content 会替换目标全文，不能只传改动段落；content 传入空字符串表示清空目标正文，保留对象，清空非空正文同样需要完整读取和覆盖开关。" +
  "局部润色、修订或部分段落重写使用 replacements，original_text 必须是完整读取后唯一匹配的原文，new_text 是该片段的新文本。" +
  `续写和增补同样使用 replacements：${WRITING_APPEND_GUIDANCE}`;

export const WRITING_EDIT_OVERWRITE_DESCRIPTION =
  "仅与 content 配合：目标已有非空正文，且用户明确要求对该目标全文重制、重写、替换或清空时，必须显式传 true，并先用 read 完整读取目标。" +
  "用户已经明确上述要求且目标范围清楚时，无需为此参数重复询问；仅要求局部修改时使用 replacements，不要整篇覆盖。" +
  "目标为空或使用 replacements、meta 时省略。";

export const WRITING_EDIT_CONTENT_DESCRIPTION =
  "目标对象自身重制后的完整正式正文，不是局部补丁。" +
  'content 会替换目标全文；content="" 表示清空目标正文，保留对象。' +
  "对已有非空正文进行内容重制、整篇重写或清空时，先完整 read，再同时传入 allow_overwrite_existing=true；续写和局部修改使用 replacements。" +
  "不得混入标题、相邻章节、分析过程、操作说明或聊天回复。";

/** Refuses to replace a text by `content` without the parameter that confirms it. */
export function overwriteRefusal(existingLength: number, givenLength: number): string {
  return (
    `未修改：content 会替换目标全文（现有 ${existingLength} 字，本次传入 ${givenLength} 字）。` +
    `续写、增补或局部修改请改用 replacements。${WRITING_APPEND_GUIDANCE}` +
    "只有用户明确要求对目标全文重制、整篇重写或清空时，才用完整的 content 和 allow_overwrite_existing=true 重新调用 edit，无需为覆盖参数重复询问；目标或重写范围不明确时先询问用户。"
  );
}

export const LOAD_SKILL_TOOL_DESCRIPTION =
  "按名称加载本轮显式附加、且属于当前智能体读取范围的技能正文。" +
  "name 优先传完整标题（如「库名 · 条目名」），也可用条目标题短名或库名；唯一命中时才会加载。" +
  "技能是方法，不会自动成为作品事实。";

export const ASK_USER_QUESTION_TOOL_DESCRIPTION =
  "仅在继续执行确实缺少用户确认、选择或关键信息时提问。" +
  "除非确有必要或用户明确要求，否则不要频繁向用户提问。" +
  "一次可提 1 到 3 个简短问题；问题和选项必须带稳定 id。" +
  "客户端会为每个选择题自动追加“输入自己的回答”，不要自行创建其他或自定义选项。" +
  "若推荐某一选项，将它放在首位并在 label 后加“(Recommended)”。" +
  "上下文足够时应直接行动，不要用它重复确认普通写入审批。";

export const WRITING_CONTENT_COUNT_DESCRIPTION =
  "创建或修改正文形成提案后，返回各目标完整内容的字数（去除空白，包含标点和 Markdown 符号）；字数对应本次提案，不代表已经落盘。";

export const WRITING_READ_CONTENT_COUNT_DESCRIPTION =
  "读取结果同时返回所读内容的当前字数（去除空白，包含标点和 Markdown 符号）；截断快照只统计已返回内容，不代表全文字数。";

export const MATERIAL_QUERY_TOOL_DESCRIPTION =
  "列出、搜索或读取本轮已关联且在当前读取范围内的素材。" +
  "优先使用目录 id（entry_id）读取原文，也支持原完整标题、唯一短名和配置名称（entry_name）。" +
  "缺少名称说明的旧素材仍可使用；多候选时改用 id，未关联或范围外的素材不可读取。";
