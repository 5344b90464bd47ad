import type { Conversation } from "@/domain/conversation/conversation";
import { isSelectableModel, type ModelSettings } from "./settings";

/** The preferred model if it can be selected, else the default one, else the first; or "". */
export function selectAvailableModelId(
  { models, defaultModelId }: ModelSettings,
  preferredId = "",
): string {
  const ids = models.filter(isSelectableModel).map(({ id }) => id);
  return [preferredId, defaultModelId].find((id) => ids.includes(id)) ?? ids[0] ?? "";
}

/** The same conversation while its model can be selected, else one with a model that can. */
export function withAvailableSelectedModel(
  conversation: Conversation,
  settings: ModelSettings,
  now = new Date().toISOString(),
): Conversation {
  const selectedModelId = selectAvailableModelId(settings, conversation.selectedModelId);
  if (selectedModelId === conversation.selectedModelId) return conversation;
  return { ...conversation, selectedModelId, updatedAt: now };
}
