import type { WebSearchProviderId } from "./providers";
import {
  defaultWebSearchProfile,
  type WebSearchKeySource,
  type WebSearchProfile,
  type WebSearchSettings,
  type WebSearchSettingsInput,
} from "./settings";

export type WebSearchKeyChange = { readonly providerId: WebSearchProviderId } & (
  | { readonly action: "set"; readonly apiKey: string }
  | { readonly action: "clear" }
);

export interface WebSearchSettingsUpdate {
  readonly next: WebSearchSettings;
  readonly keyChanges: readonly WebSearchKeyChange[];
}

/** Splits a validated input into what goes to the file and what goes to the key store. */
export function planSettingsUpdate(
  stored: WebSearchSettings,
  input: WebSearchSettingsInput,
): WebSearchSettingsUpdate {
  const profiles = new Map(stored.profiles.map((profile) => [profile.providerId, profile]));
  const keyChanges: WebSearchKeyChange[] = [];
  for (const { providerId, maxResults, apiKey, clearApiKey } of input.profiles) {
    let keySource = profiles.get(providerId)?.keySource;
    if (apiKey) {
      keyChanges.push({ providerId, action: "set", apiKey });
      keySource = { kind: "manual" };
    } else if (clearApiKey) {
      keyChanges.push({ providerId, action: "clear" });
      keySource = undefined;
    }
    profiles.set(providerId, { providerId, maxResults, ...(keySource && { keySource }) });
  }
  const planned = withActiveProfile(input.activeProviderId, [...profiles.values()]);
  return { next: { ...input, profiles: planned }, keyChanges };
}

function withActiveProfile(
  providerId: WebSearchProviderId,
  profiles: readonly WebSearchProfile[],
): readonly WebSearchProfile[] {
  return profiles.some((profile) => profile.providerId === providerId)
    ? profiles
    : [...profiles, defaultWebSearchProfile(providerId)];
}

export function withKeySource(
  settings: WebSearchSettings,
  providerId: WebSearchProviderId,
  keySource: WebSearchKeySource,
): readonly WebSearchProfile[] {
  return withActiveProfile(providerId, settings.profiles).map((profile) =>
    profile.providerId === providerId ? { ...profile, keySource } : profile,
  );
}
