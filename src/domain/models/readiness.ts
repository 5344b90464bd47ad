import { normalizeProviderId } from "./providers";
import { type CustomModelConfig, isSelectableModel, SUPPORTED_MODEL_APIS } from "./settings";

/** Sent in place of a key to a provider that needs none. It is no secret: Ollama ignores it. */
export const PLACEHOLDER_API_KEY = "ollama";

export function modelRequiresApiKey(provider: string): boolean {
  return normalizeProviderId(provider) !== "ollama";
}

/** Whether a run can start with this model. */
export function isModelReady(model: CustomModelConfig, credentialConfigured: boolean): boolean {
  return (
    isSelectableModel(model) &&
    model.baseUrl.trim() !== "" &&
    model.modelId.trim() !== "" &&
    SUPPORTED_MODEL_APIS.includes(model.api) &&
    (credentialConfigured || !modelRequiresApiKey(model.provider))
  );
}

export function modelCredentialLabel(provider: string, configured: boolean): string {
  if (configured) return "密钥已配置";
  return modelRequiresApiKey(provider) ? "缺少 API Key" : "无需 API Key";
}
