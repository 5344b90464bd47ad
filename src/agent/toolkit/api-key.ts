import { QuillmereError } from "@/domain/core/app-error";
import { modelRequiresApiKey, PLACEHOLDER_API_KEY } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";

/** The key that a run sends. Refuses a model that needs one and has none. */
export function usableApiKey(storedKey: string | null, { provider }: CustomModelConfig): string {
  if (!storedKey && modelRequiresApiKey(provider)) {
    throw new QuillmereError("configuration", "所选模型还没有配置 API Key。");
  }
  return storedKey || PLACEHOLDER_API_KEY;
}
