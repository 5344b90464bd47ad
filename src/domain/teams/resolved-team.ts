import { QuillmereError } from "@/domain/core/app-error";
import type { CustomModelConfig } from "@/domain/models/settings";
import { activeSubagentDraw, type SubagentDefinition } from "./members";
import { type ModelChoice, type ModelChoiceMismatch, modelChoiceMismatch } from "./model-choice";

/** The enabled members of the team that works on one type of work. */
export interface ResolvedAgentTeam {
  readonly definitions: readonly SubagentDefinition[];
  /** The selectable models; empty when every member and evaluator inherits its model. */
  readonly models: readonly CustomModelConfig[];
  readonly parallel: boolean;
}

const MISMATCH_TEXTS: Readonly<Record<ModelChoiceMismatch, string>> = {
  model: "所选的模型已删除或停用",
  "thinking-level": "的思考等级不受所选模型支持",
  temperature: "的温度不受所选模型支持",
};
const WAY_OUT = "请在「智能体团队」中打开这位成员，重新选择，或停用这位成员。";

/** Refuses a team before its run begins, if a member or an evaluator could not run on its model. */
export function assertTeamModelsFit({ definitions, models }: ResolvedAgentTeam): void {
  function check(subject: string, choice: ModelChoice): void {
    const mismatch = modelChoiceMismatch(choice, models);
    if (!mismatch) return;
    throw new QuillmereError("configuration", `${subject}${MISMATCH_TEXTS[mismatch]}。${WAY_OUT}`);
  }
  for (const member of definitions) {
    const subject = `团队成员「${member.name}」`;
    check(subject, member);
    const draw = activeSubagentDraw(member);
    if (draw?.selection === "auto") check(`${subject}的评估助手`, draw.evaluator);
  }
}
