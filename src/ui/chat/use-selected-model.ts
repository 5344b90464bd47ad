import { openConversation } from "@/application/conversation/open-chat";
import { isModelReady } from "@/domain/models/readiness";
import { isSelectableModel, selectAvailableModelId } from "@/domain/models/settings";
import { useAppStore } from "@/ui/app-store";

/** The conversation's model, and the others that it could use. */
export function useSelectedModel() {
  const modelSettings = useAppStore((app) => app.modelSettings);
  const credentialConfiguredByModelId = useAppStore((app) => app.credentialConfiguredByModelId);
  const selectedModelId = useAppStore((app) =>
    selectAvailableModelId(app.modelSettings, openConversation(app).selectedModelId),
  );
  const model = useAppStore((app) =>
    app.modelSettings.models.find(({ id }) => id === selectedModelId),
  );
  const hasKey = credentialConfiguredByModelId[selectedModelId] === true;
  return {
    models: modelSettings.models.filter(isSelectableModel),
    selectedModelId,
    model,
    credentialConfiguredByModelId,
    hasModel: model !== undefined && isModelReady(model, hasKey),
  };
}
