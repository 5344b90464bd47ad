import { useState } from "react";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import { settingsForSelectedModel } from "@/domain/agent/run-settings";
import type { CustomModelConfig } from "@/domain/models/settings";
import { useAppStore } from "@/ui/app-store";

/**
 * The settings of the next run. The thinking level and the temperature are remembered for each
 * model while the page lives; the approval mode is the stored preference, the same for all models.
 */
export function useRunSettings(model: CustomModelConfig | undefined) {
  const approvalMode = useAppStore((app) => app.preferences.permissionMode);
  const updatePreferences = useAppStore((app) => app.updatePreferences);
  const [byModelId, setByModelId] = useState<ReadonlyMap<string, Partial<AgentRunSettings>>>(
    new Map(),
  );

  const runSettings: AgentRunSettings = model
    ? { ...settingsForSelectedModel(model, byModelId.get(model.id)), approvalMode }
    : { approvalMode, thinkingLevel: "off", temperature: 0.7 };

  const changeRunSettings = (changed: AgentRunSettings) => {
    if (changed.approvalMode !== approvalMode) {
      updatePreferences({ permissionMode: changed.approvalMode }).catch(() => {}); // the store reports it
    }
    if (!model) return;
    // Only what was chosen here: the rest follows the model's configuration.
    const { thinkingLevel, temperature } = changed;
    const chosen = {
      ...(thinkingLevel !== runSettings.thinkingLevel && { thinkingLevel }),
      ...(temperature !== runSettings.temperature && { temperature }),
    };
    setByModelId((known) => new Map(known).set(model.id, { ...known.get(model.id), ...chosen }));
  };
  return { runSettings, changeRunSettings };
}
