import { QuillmereError } from "@/domain/core/app-error";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { Clock } from "@/platform/platform";
import { withSummaryWatchdog } from "./summary-watchdog";

export interface ApiKeyLookup {
  getApiKey(configId: string): Promise<string | null | undefined>;
}

export interface SummaryModel {
  readonly model: CustomModelConfig;
  readonly apiKey: string;
  /** The model chosen for summaries has no key, and the run's own stands in. */
  readonly fallback: boolean;
}

export function resolveSummaryModel(
  runModel: CustomModelConfig,
  summaryModel: CustomModelConfig | undefined,
  keys: ApiKeyLookup,
  signal: AbortSignal,
  clock: Clock,
): Promise<SummaryModel> {
  const preferred = summaryModel ?? runModel;
  const candidates = preferred.id === runModel.id ? [preferred] : [preferred, runModel];
  return withSummaryWatchdog(signal, clock, async () => {
    for (const model of candidates) {
      const key = await keys.getApiKey(model.id);
      if (key || !modelRequiresApiKey(model.provider)) {
        return { model, apiKey: key ?? "", fallback: model !== preferred };
      }
    }
    throw new QuillmereError("configuration", "摘要模型没有可用密钥。原上下文已保留。");
  });
}
