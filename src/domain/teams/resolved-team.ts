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
  model: "配置的模型不存在，请刷新模型配置后重试。",
  "thinking-level": "的思考等级不受所选模型支持，请重新配置。",
  temperature: "的温度不受所选模型支持，请重新配置。",
};

/** Refuses a team before its run begins, if a member or an evaluator could not run on its model. */
export function assertTeamModelsFit({ definitions, models }: ResolvedAgentTeam): void {
  function check(subject: string, choice: ModelChoice): void {
    const mismatch = modelChoiceMismatch(choice, models);
    if (mismatch) throw new QuillmereError("configuration", subject + MISMATCH_TEXTS[mismatch]);
  }
  for (const member of definitions) {
    check("子智能体", member);
    const draw = activeSubagentDraw(member);
    if (draw?.selection === "auto") check("评估助手", draw.evaluator);
  }
}
