import * as v from "valibot";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import type { ReportIssue } from "@/domain/core/schema";
import { TemperatureSchema, ThinkingLevelSchema } from "@/domain/models/settings";

export const SHORT_AGENT_SUBAGENT_MODEL_ID_MAX_LENGTH = 120;

/** The parent agent's model with its settings, or one of the member's own. */
export const ShortAgentSubagentModelModeSchema = v.picklist(["inherit", "custom"]);
export const ScriptAgentSubagentModelModeSchema = ShortAgentSubagentModelModeSchema;

export const modelChoiceFields = {
  modelMode: v.exactOptional(ShortAgentSubagentModelModeSchema, "inherit"),
  modelId: v.exactOptional(trimmedTextSchema(1, SHORT_AGENT_SUBAGENT_MODEL_ID_MAX_LENGTH)),
  thinkingLevel: v.exactOptional(ThinkingLevelSchema),
  temperature: v.exactOptional(TemperatureSchema),
};

interface ModelChoice {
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
