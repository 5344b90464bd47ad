import { QuillmereError } from "@/domain/core/app-error";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";

/** Empty for a model that needs none. Refuses one that does, and has none. */
export function usableApiKey(storedKey: string | null, { provider }: CustomModelConfig): string {
  if (!storedKey && modelRequiresApiKey(provider)) {
    throw new QuillmereError("configuration", "所选模型还没有配置 API Key。");
  }
  return storedKey ?? "";
}
