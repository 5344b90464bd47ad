// The settings in their three shapes: stored, shown and submitted. Only the last can hold a key.
import * as v from "valibot";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";
import { parse, type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import {
  DEFAULT_WEB_SEARCH_PROVIDER_ID,
  WEB_SEARCH_PROVIDER_IDS,
  type WebSearchProviderId,
  WebSearchProviderIdSchema,
  webSearchProvider,
} from "./providers";

export const WEB_SEARCH_SETTINGS_SCHEMA_VERSION = 1;
export const WEB_SEARCH_PER_RUN_CALL_LIMIT_MIN = 1;
export const WEB_SEARCH_PER_RUN_CALL_LIMIT_MAX = 100;
const WEB_SEARCH_DEFAULT_PER_RUN_CALL_LIMIT = 20;
export const WEB_SEARCH_API_KEY_MAX_LENGTH = 16_000;
export const KEY_SOURCE_TEXT_MAX_LENGTH = 120;

const WebSearchKeySourceSchema = v.variant("kind", [
  v.strictObject({ kind: v.literal("manual") }),
  v.strictObject({
    kind: v.literal("model"),
    modelId: trimmedTextSchema(1, KEY_SOURCE_TEXT_MAX_LENGTH),
    modelLabel: trimmedTextSchema(1, KEY_SOURCE_TEXT_MAX_LENGTH),
    importedAt: workspaceTimestampSchema,
  }),
]);
export type WebSearchKeySource = RecordOf<typeof WebSearchKeySourceSchema>;

const profileFields = { providerId: WebSearchProviderIdSchema, maxResults: wholeNumberSchema(1) };

const WebSearchProfileSchema = v.strictObject({
  ...profileFields,
  keySource: v.exactOptional(WebSearchKeySourceSchema),
});
export type WebSearchProfile = RecordOf<typeof WebSearchProfileSchema>;

const WebSearchProfileInputSchema = v.strictObject({
  ...profileFields,
  /** Empty or absent keeps the saved key. */
  apiKey: v.exactOptional(trimmedTextSchema(0, WEB_SEARCH_API_KEY_MAX_LENGTH)),
  clearApiKey: v.exactOptional(v.boolean()),
});
export type WebSearchProfileInput = RecordOf<typeof WebSearchProfileInputSchema>;

const WebSearchSettingsSchema = settingsSchema(WebSearchProfileSchema);
export type WebSearchSettings = RecordOf<typeof WebSearchSettingsSchema>;

export const WebSearchSettingsInputSchema = settingsSchema(WebSearchProfileInputSchema);
export type WebSearchSettingsInput = RecordOf<typeof WebSearchSettingsInputSchema>;

export const WebSearchSettingsFileSchema = v.strictObject({
  schemaVersion: v.literal(WEB_SEARCH_SETTINGS_SCHEMA_VERSION),
  settings: WebSearchSettingsSchema,
});

export interface WebSearchProfileView extends WebSearchProfile {
  readonly hasApiKey: boolean;
}

export interface WebSearchSettingsView extends WebSearchSettings {
  readonly profiles: readonly WebSearchProfileView[];
}

export type WebSearchSettingsState =
  | { readonly status: "ready"; readonly view: WebSearchSettingsView }
  | { readonly status: "corrupt" };

/** Switched on, but unusable until a key is saved. */
export const DEFAULT_WEB_SEARCH_SETTINGS: WebSearchSettings = parse(WebSearchSettingsSchema, {
  enabled: true,
  activeProviderId: DEFAULT_WEB_SEARCH_PROVIDER_ID,
  perRunCallLimit: WEB_SEARCH_DEFAULT_PER_RUN_CALL_LIMIT,
  profiles: [defaultWebSearchProfile(DEFAULT_WEB_SEARCH_PROVIDER_ID)],
});

export function defaultWebSearchProfile(providerId: WebSearchProviderId): WebSearchProfile {
  return { providerId, maxResults: webSearchProvider(providerId).defaultMaxResults };
}

export function activeWebSearchProfile<Profile extends WebSearchProfile>(settings: {
  readonly activeProviderId: WebSearchProviderId;
  readonly profiles: readonly Profile[];
}): Profile | undefined {
  return settings.profiles.find(({ providerId }) => providerId === settings.activeProviderId);
}

export function isWebSearchUsable(view: WebSearchSettingsView): boolean {
  return view.enabled && activeWebSearchProfile(view)?.hasApiKey === true;
}

function settingsSchema<Profile extends WebSearchProfile>(
  profile: v.GenericSchema<unknown, Profile>,
) {
  return v.strictObject({
    enabled: v.boolean(),
    activeProviderId: WebSearchProviderIdSchema,
    perRunCallLimit: wholeNumberSchema(
      WEB_SEARCH_PER_RUN_CALL_LIMIT_MIN,
      WEB_SEARCH_PER_RUN_CALL_LIMIT_MAX,
    ),
    profiles: v.pipe(
      v.array(profile),
      v.maxLength(WEB_SEARCH_PROVIDER_IDS.length),
      rules<Profile[]>(checkProfiles),
    ),
  });
}

function checkProfiles(profiles: readonly WebSearchProfile[], report: ReportIssue): void {
  if (new Set(profiles.map(({ providerId }) => providerId)).size < profiles.length) {
    report([], "联网搜索配置的搜索源不能重复。");
  }
  profiles.forEach(({ providerId, maxResults }, at) => {
    const cap = webSearchProvider(providerId).maxResultsCap;
    if (maxResults > cap) report([at, "maxResults"], `Expected at most ${cap}.`);
  });
}
