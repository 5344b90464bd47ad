// What the model is shown of the tools for a short story or script.
import { type Static, Type } from "typebox";
import { kilnStringEnum, strictObject, textParameter } from "@/agent/toolkit/parameters";
import {
  writingAgentToolDescription,
  writingAgentToolLabel,
} from "@/agent/writing/prompts/tool-catalog";
import {
  WRITING_CONTENT_PARAM_DESCRIPTION,
  WRITING_DRAFT_SECTION_RENAME_GUIDANCE,
  WRITING_EDIT_CONTENT_DESCRIPTION,
  WRITING_EDIT_OVERWRITE_DESCRIPTION,
  WRITING_SUMMARY_PARAM_DESCRIPTION,
} from "@/agent/writing/prompts/tool-texts";
import { editSummaryParameter, replacementsParameter } from "@/agent/writing/tools/edits";
import type { ToolContract } from "@/agent/writing/tools/execution";
import { askUserQuestionParameters } from "@/agent/writing/tools/question";
import { loadSkillParameters, materialQueryParameters } from "@/agent/writing/tools/resources";
import type { WritingAgentToolName } from "@/domain/agent/tools/names";
import type { MaterialKind } from "@/domain/catalog/kinds";

export interface BookToolOptions {
  readonly workspaceType: "short" | "script";
  readonly characterFormat: "text" | "list";
  readonly materialKinds?: readonly MaterialKind[];
}

const OBJECT_KINDS = ["character_overview", "character", "plot_stage", "draft_section"] as const;
export type BookObjectKind = (typeof OBJECT_KINDS)[number];

const CONTENT_MAX_LENGTH = 32 * 2 ** 20;
const ENTRY_NAME_MAX_LENGTH = 512;

const id = textParameter(
  1,
  512,
  "稳定业务 id，不接受人名或标题。" +
    "作品对象目录固定为 workspace，人物概览固定为 character_design，正文目录固定为 draft；" +
    "其余 id 必须来自运行时索引、create 返回值或上一次 read。",
);
const document = Type.Optional(
  kilnStringEnum(["body", "character_state"], {
    description:
      "仅 draft_section，或 kind=draft 且 include_all_sections=true 时使用：body 为正文，character_state 为人物状态。" +
      "读取、写入或修改 draft_section 的正文/人物状态时必须指定；edit 只用 meta.title 改名时可省略；其他 kind 不要传。",
  }),
);
const content = optionalText(0, CONTENT_MAX_LENGTH, WRITING_CONTENT_PARAM_DESCRIPTION);
const summary = optionalText(1, 1000, WRITING_SUMMARY_PARAM_DESCRIPTION);

const kilnBookReadParameters = strictObject({
  kind: kilnStringEnum([...OBJECT_KINDS, "draft", "workspace"]),
  id,
  document,
  include_all_sections: Type.Optional(
    Type.Boolean({
      description:
        "仅 kind=draft、id=draft：一次返回全部小节。" +
        "不传 document 时默认 body；读取人物状态须指定 document=character_state。",
    }),
  ),
});
export type BookReadArguments = Static<typeof kilnBookReadParameters>;

const kilnBookCreateParameters = strictObject({
  kind: kilnStringEnum(["character", "plot_stage", "draft_section"], {
    description:
      "character 仅在人物为条目样式时使用，为单个人物创建独立条目；" +
      "文本样式禁止使用 character，应把所有人物写入 character_overview。" +
      "plot_stage 新建全局剧情结构。draft_section 新建正文小节或剧集。",
  }),
  meta: strictObject({
    title: textParameter(1, 240, "人物、剧情结构或正文小节的标题。"),
    description: optionalText(
      1,
      20_000,
      "仅 plot_stage 使用：说明该剧情结构的职责、输入依据与交付标准。",
    ),
    word_count_requirement: optionalText(
      0,
      1000,
      "仅 draft_section 使用：该小节或剧集的字数要求。",
    ),
    after_id: optionalText(
      1,
      512,
      "仅 draft_section 使用：插入到该稳定小节 id 之后；不传则追加到末尾。",
    ),
  }),
  content,
  character_state: content,
  summary,
});
export type BookCreateArguments = Static<typeof kilnBookCreateParameters>;

const editMetaParameter = strictObject(
  {
    title: optionalText(1, 240, "人物、剧情结构或正文小节的新标题。"),
    description: optionalText(1, 20_000, "仅 plot_stage 使用：新的结构说明与交付标准。"),
    move: Type.Optional(kilnStringEnum(["up", "down"])),
  },
  {
    minProperties: 1,
    description: `只修改结构字段，与 content、replacements 互斥。${WRITING_DRAFT_SECTION_RENAME_GUIDANCE}`,
  },
);

const kilnBookEditParameters = strictObject({
  kind: Type.Optional(
    kilnStringEnum(OBJECT_KINDS, {
      description:
        "目标对象类型，建议显式提供。小节或剧集改名使用 draft_section。" +
        "仅编辑小节正文/人物状态，或用 meta.title 修改已知小节名称时可省略；其他对象必须指定。",
    }),
  ),
  id,
  document,
  content: optionalText(0, CONTENT_MAX_LENGTH, WRITING_EDIT_CONTENT_DESCRIPTION),
  replacements: Type.Optional(replacementsParameter),
  meta: Type.Optional(editMetaParameter),
  allow_overwrite_existing: Type.Optional(
    Type.Boolean({ description: WRITING_EDIT_OVERWRITE_DESCRIPTION }),
  ),
  summary: Type.Optional(editSummaryParameter),
});
export type BookEditArguments = Static<typeof kilnBookEditParameters>;

const kilnBookDeleteParameters = strictObject({ kind: kilnStringEnum(OBJECT_KINDS), id, summary });
export type BookDeleteArguments = Static<typeof kilnBookDeleteParameters>;

export function createKilnBookToolContracts(options: BookToolOptions) {
  const { workspaceType, characterFormat, materialKinds } = options;
  const contract = (name: WritingAgentToolName, parameters: object): ToolContract => ({
    name,
    label: writingAgentToolLabel(workspaceType, name),
    description: writingAgentToolDescription(workspaceType, name, { characterFormat }),
    parameters,
  });
  const sequential = (name: WritingAgentToolName, parameters: object): ToolContract => ({
    ...contract(name, parameters),
    executionMode: "sequential",
  });
  return {
    read: contract("read", kilnBookReadParameters),
    create: sequential("create", kilnBookCreateParameters),
    edit: sequential("edit", kilnBookEditParameters),
    delete: sequential("delete", kilnBookDeleteParameters),
    queryMaterials: contract(
      "query_linked_material_entries",
      materialQueryParameters(ENTRY_NAME_MAX_LENGTH, materialKinds),
    ),
    loadSkill: contract("load_skill", loadSkillParameters),
    askUser: sequential("ask_user_question", askUserQuestionParameters),
  };
}

function optionalText(minLength: number, maxLength: number, description: string) {
  return Type.Optional(textParameter(minLength, maxLength, description));
}
