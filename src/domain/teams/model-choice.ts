import * as v from "valibot";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import type { ReportIssue } from "@/domain/core/schema";
import {
  type CustomModelConfig,
  isSelectableModel,
  TemperatureSchema,
  ThinkingLevelSchema,
} from "@/domain/models/settings";

const SHORT_AGENT_SUBAGENT_MODEL_ID_MAX_LENGTH = 120;

/** The parent agent's model with its settings, or one of the member's own. */
const ShortAgentSubagentModelModeSchema = v.picklist(["inherit", "custom"]);

export const modelChoiceFields = {
  modelMode: v.exactOptional(ShortAgentSubagentModelModeSchema, "inherit"),
  modelId: v.exactOptional(trimmedTextSchema(1, SHORT_AGENT_SUBAGENT_MODEL_ID_MAX_LENGTH)),
  thinkingLevel: v.exactOptional(ThinkingLevelSchema),
  temperature: v.exactOptional(TemperatureSchema),
};

/** The fields that a member and the evaluator of its draws share. */
export interface ModelChoice {
  readonly modelMode: "inherit" | "custom";
  readonly modelId?: string;
  readonly thinkingLevel?: string;
  readonly temperature?: number;
}

/** A member's own model needs every setting that would otherwise be inherited. */
export function validateSubagentCustomModel(choice: ModelChoice, report: ReportIssue): void {
  const { modelMode, modelId, thinkingLevel, temperature } = choice;
  if (modelMode !== "custom") return;
  if (modelId === undefined) report(["modelId"], "单独配置模型时必须选择模型。");
  if (thinkingLevel === undefined) {
    report(["thinkingLevel"], "单独配置模型时必须选择思考等级。");
  } else if (thinkingLevel === "off" && temperature === undefined) {
    report(["temperature"], "思考等级关闭时必须选择温度。");
  }
}

export type ModelChoiceMismatch = "model" | "thinking-level" | "temperature";

/** The first setting of an own model that the configured models no longer offer. */
export function modelChoiceMismatch(
  { modelMode, modelId, thinkingLevel, temperature }: ModelChoice,
  models: readonly CustomModelConfig[],
): ModelChoiceMismatch | undefined {
  if (modelMode !== "custom") return undefined;
  const model = models.find(({ id }) => id === modelId);
  if (!model || !isSelectableModel(model)) return "model";
  if (thinkingLevel === "off") {
    return model.temperatureOptions.some((one) => one === temperature) ? undefined : "temperature";
  }
  const isOffered = model.thinkingLevelOptions.some((level) => level === thinkingLevel);
  return model.reasoning && isOffered ? undefined : "thinking-level";
}
