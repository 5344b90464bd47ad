/*
 * Works out which model a member or evaluator uses, with its API key and run settings.
 * resolveSubagentModel picks the config first, since the key is looked up by the config's id, and
 * then derives the settings from the same config. In "custom" mode the model comes from the team's
 * list; in other modes the parent's model and settings are taken over as they are. Refusals are
 * thrown as QuillmereError.
 */
import type { AgentRunSettings } from "@/domain/agent/run-request";
import { QuillmereError } from "@/domain/core/app-error";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { SubagentDefinition } from "@/domain/teams/members";
import type { SubagentCallContext } from "./call-context";

/** Of a member or of a draw's evaluator. */
export type SubagentModelSettings = Pick<
  SubagentDefinition,
  "modelMode" | "modelId" | "thinkingLevel" | "temperature"
>;

export interface SubagentModel {
  readonly config: CustomModelConfig;
  /** Empty for a provider that needs none. */
  readonly apiKey: string;
  readonly runSettings: AgentRunSettings;
}

/** `label` names the member or evaluator in the refusals. */
export async function resolveSubagentModel(
  context: Pick<SubagentCallContext, "spec" | "secrets">,
  settings: SubagentModelSettings,
  label: string,
  signal: AbortSignal,
): Promise<SubagentModel> {
  const config = subagentModelConfig(context, settings, label);
  const storedKey = await context.secrets.getApiKey(config.id).catch((cause) => {
    throw new QuillmereError("storage", "无法读取子智能体模型密钥，请在模型设置中重试。", {
      cause,
    });
  });
  // The stop may arrive while the key is being read. Checking it before the key itself keeps a
  // stopped run from being reported as badly configured.
  if (signal.aborted) throw new QuillmereError("busy", "子智能体运行已停止。");
  if (!storedKey && modelRequiresApiKey(config.provider)) {
    throw new QuillmereError("configuration", "子智能体所选模型还没有配置 API Key。");
  }
  const runSettings = subagentRunSettings(context.spec.runSettings, settings, config);
  return { config, apiKey: storedKey ?? "", runSettings };
}

/**
 * Tells two refusals apart: a model id is set but not in the team's list, or no id is set at all.
 */
function subagentModelConfig(
  context: Pick<SubagentCallContext, "spec">,
  settings: SubagentModelSettings,
  label: string,
): CustomModelConfig {
  const config = findSubagentModel(context, settings);
  if (config) return config;
  throw new QuillmereError(
    "configuration",
    settings.modelId?.trim()
      ? `${label}配置的模型不可用，请重新保存智能体团队或刷新模型配置。`
      : `${label}未配置模型。`,
  );
}

export function findSubagentModel(
  { spec }: Pick<SubagentCallContext, "spec">,
  { modelMode, modelId }: SubagentModelSettings,
): CustomModelConfig | undefined {
  if (modelMode !== "custom") return spec.model;
  // A missing team or id finds nothing; the caller decides what that means.
  return spec.team?.models.find(({ id }) => id === modelId?.trim());
}

function subagentRunSettings(
  parent: AgentRunSettings,
  { modelMode, thinkingLevel, temperature }: SubagentModelSettings,
  config: CustomModelConfig,
): AgentRunSettings {
  if (modelMode !== "custom") return parent;
  // Approval always follows the parent, so a custom member can't loosen it. `??` keeps a
  // temperature of 0; only null or undefined takes the second of the model's temperatureOptions.
  return {
    approvalMode: parent.approvalMode,
    thinkingLevel: thinkingLevel ?? config.defaultThinkingLevel,
    temperature: temperature ?? config.temperatureOptions[1],
  };
}
