import { type Static, type TObject, Type } from "typebox";
import type { AgentTool, AgentToolResult } from "@/agent/loop/tool";
import { kilnStrictToolSampling, textParameter } from "@/agent/toolkit/parameters";
import { isRecord } from "@/domain/core/is-record";
import { parse, safeParse } from "@/domain/core/schema";
import {
  type SubagentAuthoringDraft,
  SubagentAuthoringDraftSchema,
  type SubagentAuthoringRuntimeContext,
  type SubagentAuthoringSkillSnapshot,
} from "@/domain/teams/authoring";
import {
  SHORT_AGENT_SUBAGENT_DESCRIPTION_MAX_LENGTH,
  SHORT_AGENT_SUBAGENT_NAME_MAX_LENGTH,
  SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH,
} from "@/domain/teams/members";

const DRAFT_UPDATE = "subagent-authoring-draft-update";

interface DraftDetails {
  readonly kind: typeof DRAFT_UPDATE;
  readonly draft: SubagentAuthoringDraft;
}

export function isSubagentAuthoringToolDetails(value: unknown): value is DraftDetails {
  return (
    isRecord(value) &&
    value.kind === DRAFT_UPDATE &&
    safeParse(SubagentAuthoringDraftSchema, value.draft).success
  );
}

/** None of them stores anything: the draft travels in the details of a result. */
export function buildSubagentAuthoringTools({
  skills,
}: SubagentAuthoringRuntimeContext): readonly AgentTool[] {
  return [
    tool({
      name: "list_authoring_skills",
      label: "列出选定技能",
      description: "列出本轮用户选定、可用于建设子智能体的技能 id、库名与标题。",
      parameters: Type.Object({}),
      answer: () => textResult(skills.map(skillSummary).join("\n\n")),
    }),
    tool({
      name: "read_authoring_skill",
      label: "读取选定技能",
      description: "读取用户在本轮选定的技能正文。skill_id 必须来自 list_authoring_skills。",
      parameters: Type.Object({ skill_id: textParameter(1, 240) }),
      answer: ({ skill_id }) => textResult(skillText(skills, skill_id.trim())),
    }),
    tool({
      name: "write_subagent_draft",
      label: "写入子智能体草稿",
      description:
        "把生成的子智能体草稿写入界面预览区。只更新预览，不会直接保存到智能体团队；用户确认后才会加入。",
      parameters: Type.Object({
        name: textParameter(1, SHORT_AGENT_SUBAGENT_NAME_MAX_LENGTH),
        description: textParameter(1, SHORT_AGENT_SUBAGENT_DESCRIPTION_MAX_LENGTH),
        system_prompt: textParameter(1, SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH),
      }),
      answer: ({ name, description, system_prompt: systemPrompt }) => ({
        ...textResult("已写入子智能体草稿预览，等待用户确认加入团队。"),
        details: {
          kind: DRAFT_UPDATE,
          draft: parse(SubagentAuthoringDraftSchema, { name, description, systemPrompt }),
        },
      }),
    }),
  ];
}

interface ToolDefinition<Parameters extends TObject>
  extends Pick<AgentTool, "name" | "label" | "description"> {
  readonly parameters: Parameters;
  answer(args: Static<Parameters>): AgentToolResult;
}

function tool<Parameters extends TObject>({
  answer,
  ...declaration
}: ToolDefinition<Parameters>): AgentTool<Static<Parameters>> {
  return {
    ...declaration,
    ...kilnStrictToolSampling(declaration.parameters),
    execute: async (_toolCallId, args) => answer(args),
  };
}

function textResult(text: string): AgentToolResult {
  return { content: [{ type: "text", text }], details: { kind: "none" } };
}

function skillSummary(skill: SubagentAuthoringSkillSnapshot, place: number): string {
  const { id, libraryTitle, title, body } = skill;
  return `${place + 1}. id=${id}\n库：${libraryTitle}\n标题：${title}\n字数：${body.length}`;
}

function skillText(skills: readonly SubagentAuthoringSkillSnapshot[], skillId: string): string {
  const skill = skills.find(({ id }) => id === skillId);
  return skill
    ? `【技能：${skill.libraryTitle} · ${skill.title}】\n\n${skill.body}`
    : `未找到技能：${skillId}\n可用：${skills.map(({ id }) => id).join(", ")}`;
}
