import type { AgentRunSettings } from "@/domain/agent/run-request";
import { settingsForSelectedModel } from "@/domain/agent/run-settings";
import { isSelectableModel } from "@/domain/models/settings";
import { useAppStore } from "@/ui/app-store";

/** It lasts for one visit of the screen, and is stored nowhere. */
export interface AnalysisModelChoice {
  readonly modelId: string;
  readonly settings?: AgentRunSettings;
}

/** The model that a run would use: the chosen one, else the first on offer. */
export function useAnalysisModel(choice: AnalysisModelChoice) {
  const models = useAppStore((app) => app.modelSettings.models).filter(isSelectableModel);
  const model = models.find(({ id }) => id === choice.modelId) ?? models[0];
  return { models, model, settings: model && settingsForSelectedModel(model, choice.settings) };
}
