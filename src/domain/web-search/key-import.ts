import { grouped } from "@/domain/core/lists/grouped";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { WebSearchKeyImportRule } from "./providers";
import { hostOf } from "./urls";

export interface WebSearchKeyImportSource {
  readonly id: string;
  readonly label: string;
  readonly apiKey: string;
}

/** One key and the models that hold it, without the key itself. */
export interface WebSearchKeyImportCandidate {
  readonly sourceModelId: string;
  readonly keyHint?: string;
  readonly models: readonly { readonly id: string; readonly label: string }[];
  readonly matchesCurrentKey: boolean;
}

export interface WebSearchKeyImportOffer {
  readonly candidates: readonly WebSearchKeyImportCandidate[];
  readonly hasCurrentKey: boolean;
}

export function matchesWebSearchKeyImport(
  { provider, baseUrl, managed }: Pick<CustomModelConfig, "provider" | "baseUrl" | "managed">,
  hasKey: boolean,
  rule: WebSearchKeyImportRule,
): boolean {
  return (
    hasKey &&
    !managed &&
    includesIgnoringCase(rule.modelProviders, provider.trim()) &&
    includesIgnoringCase(rule.baseUrlHosts, hostOf(baseUrl.trim()))
  );
}

export function groupKeyImportCandidates(
  sources: readonly WebSearchKeyImportSource[],
  currentKey: string | null,
): readonly WebSearchKeyImportCandidate[] {
  return [...grouped(sources, ({ apiKey }) => apiKey)].map(([key, holders]) => {
    const hint = keyHint(key);
    return {
      sourceModelId: holders[0]?.id ?? "",
      ...(hint && { keyHint: hint }),
      models: holders.map(({ id, label }) => ({ id, label })),
      matchesCurrentKey: key === currentKey,
    };
  });
}

/** Nothing for a key so short that its end would give away most of it. */
export function keyHint(key: string): string | undefined {
  return key.length >= 8 ? `…${key.slice(-4)}` : undefined;
}

function includesIgnoringCase(list: readonly string[], text: string | undefined): boolean {
  return list.some((entry) => entry.toLowerCase() === text?.toLowerCase());
}
