import type { CustomModelConfig } from "@/domain/models/settings";
import { groupModelsByProvider, type ModelProviderGroup } from "@/ui/models/provider-groups";

/** The official site's models first, then the author's own by provider, then the free ones. */
export function groupModelsBySource(
  models: readonly CustomModelConfig[],
): readonly ModelProviderGroup[] {
  const from = (source?: "site" | "free") =>
    models.filter(({ managed }) => managed?.source === source);
  const own = groupModelsByProvider(from());
  return [
    { provider: "site", label: "官方小站", models: from("site") },
    ...own.map((group) => ({ ...group, provider: `custom:${group.provider}` })),
    { provider: "free", label: "免费模型", models: from("free") },
  ].filter((group) => group.models.length > 0);
}
