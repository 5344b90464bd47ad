// Changes of the model choice that a member and an evaluator share.
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  type ModelChoice,
  type ModelChoiceMismatch,
  modelChoiceMismatch,
} from "@/domain/teams/model-choice";
import { scoped } from "./labels";

/** "inherit" keeps the own model's settings, for when the author switches back. */
export function withModelMode<T extends ModelChoice>(choice: T, mode: ModelChoice["modelMode"]): T {
  if (mode === "inherit") return { ...choice, modelMode: mode };
  // A choice without a level gets a stored "off", because the temperature select appears for
  // exactly "off" and not for undefined. A level such as "high" is kept.
  return { ...choice, modelMode: mode, thinkingLevel: choice.thinkingLevel ?? "off" };
}

export function withModel<T extends ModelChoice>(choice: T, model: CustomModelConfig): T {
  // The old level and temperature may not exist in the new model's options, so both are replaced
  // along with the id. With temperatureOptions [0.1, 0.7, 1] the temperature becomes 0.7, the
  // second entry.
  return {
    ...choice,
    modelId: model.id,
    thinkingLevel: model.reasoning ? model.defaultThinkingLevel : "off",
    temperature: model.temperatureOptions[1],
  };
}

export function withThinkingLevel<T extends ModelChoice>(choice: T, thinkingLevel: string): T {
  return { ...choice, thinkingLevel };
}

export function withTemperature<T extends ModelChoice>(choice: T, temperature: number): T {
  return { ...choice, temperature };
}

export function thinkingChoices(model: CustomModelConfig | undefined): readonly string[] {
  // An unknown model and one without reasoning both leave just "off". A reasoning model with
  // ["high"] gives ["off", "high"].
  return model?.reasoning ? ["off", ...model.thinkingLevelOptions] : ["off"];
}

const PROBLEMS: Readonly<Record<ModelChoiceMismatch, string>> = {
  model: "请选择可用模型。",
  "thinking-level": "请选择所选模型支持的思考等级。",
  temperature: "请选择所选模型配置中的温度。",
};

export function modelChoiceProblem(
  choice: ModelChoice,
  models: readonly CustomModelConfig[],
  scope = "",
): string | undefined {
  // Without a mismatch the result is undefined, which prepareMemberSave takes as permission to go
  // on.
  const mismatch = modelChoiceMismatch(choice, models);
  return mismatch && scoped(scope, PROBLEMS[mismatch]);
}
