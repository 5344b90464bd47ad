/*
 * Sorts models into one group per provider for display.
 */
import { grouped } from "@/domain/core/lists/grouped";
import { MODEL_PROVIDER_OPTIONS } from "@/domain/models/providers";
import type { CustomModelConfig } from "@/domain/models/settings";

export interface ModelProviderGroup {
  readonly provider: string;
  readonly label: string;
  readonly models: readonly CustomModelConfig[];
}

/** In the order in which each provider first occurs. */
export function groupModelsByProvider(
  models: readonly CustomModelConfig[],
): readonly ModelProviderGroup[] {
  // A provider missing from the options, such as one the user entered, is labelled with its own
  // id. No models give no groups.
  return [...grouped(models, ({ provider }) => provider)].map(([provider, ofProvider]) => ({
    provider,
    label: MODEL_PROVIDER_OPTIONS.find(({ value }) => value === provider)?.label ?? provider,
    models: ofProvider,
  }));
}
