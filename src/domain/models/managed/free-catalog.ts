/*
 * Turns the downloaded free catalog into model configurations and a separate map of their API
 * keys. The file passes a loose check of its frame first, then the version check, and then each
 * remaining entry is checked, given its id and converted. An error at any step throws, so a caller
 * never gets part of a catalog. Keys stay out of the configurations and share only the id with
 * them.
 */
import * as v from "valibot";
import { QuillmereError } from "@/domain/core/app-error";
import { textSchema } from "@/domain/core/field-schemas";
import { isRecord } from "@/domain/core/is-record";
import {
  type CustomModelConfig,
  MANAGED_ID_PREFIX,
  MODEL_ID_MAX_LENGTH,
} from "@/domain/models/settings";
import { publicDataBaseUrl } from "@/domain/official/base-url";
import { parseAnswer } from "@/domain/official/protocol";
import { versionOlder } from "@/domain/official/versions";
import {
  DEFAULT_TEMPERATURES,
  INVALID_CATALOG,
  type ManagedCatalog,
  managedModelId,
  parseManagedConfig,
} from "./config";

type Entry = Readonly<Record<string, unknown>>;

/**
 * Entries need only be records here, so their fields reach the later steps intact. The limit of 50
 * also counts entries that are switched off.
 */
const catalogSchema = v.object({
  schemaVersion: v.literal(1),
  revision: textSchema(1, 120),
  minAppVersion: v.optional(v.string()),
  status: v.optional(v.object({ enabled: v.optional(v.boolean()) })),
  models: v.pipe(v.array(v.custom<Entry>(isRecord)), v.maxLength(50)),
});

/** What the schema of a configuration does not check. */
const entrySchema = v.object({
  id: v.pipe(textSchema(1, MODEL_ID_MAX_LENGTH), v.startsWith(MANAGED_ID_PREFIX.free)),
  baseUrl: v.custom((address) => publicDataBaseUrl(address) !== ""),
  apiKey: v.exactOptional(v.pipe(textSchema(1, 16_000), v.trim(), v.nonEmpty())),
  clearApiKey: v.exactOptional(v.never()),
});

/** The catalog is accepted whole or not at all. Its models arrive switched off. */
export function parseFreeModelCatalog(file: unknown, appVersion: string): ManagedCatalog {
  const catalog = parseAnswer(catalogSchema, file, INVALID_CATALOG);
  if (catalog.minAppVersion !== undefined && versionOlder(appVersion, catalog.minAppVersion)) {
    throw new QuillmereError("configuration", "请升级 App 后使用当前免费模型目录。");
  }
  // Switched-off entries go before the strict check, so they may be incomplete. The sort is
  // stable: equal ranks keep the order of the catalog.
  const entries = catalog.models
    .filter(({ enabled }) => enabled !== false)
    .sort((a, b) => rankOf(a) - rankOf(b));
  const models = new Map<string, CustomModelConfig>();
  const credentials = new Map<string, string>();
  for (const entry of entries) {
    const { id: listedId, apiKey } = parseAnswer(entrySchema, entry, INVALID_CATALOG);
    // The prefix is cut off and put back, because only the name behind it decides whether the id
    // must be hashed.
    const id = managedModelId("free", listedId.slice(MANAGED_ID_PREFIX.free.length));
    // Without this check a second entry with the same id would silently replace the first in the
    // map.
    if (models.has(id)) throw new QuillmereError("protocol", INVALID_CATALOG);
    // An unavailable model is still listed, but its key is withheld below.
    const available = catalog.status?.enabled !== false && entry.status !== 1;
    models.set(id, configOf(id, entry, available));
    if (available && apiKey !== undefined) credentials.set(id, apiKey);
  }
  return { models: [...models.values()], credentials };
}

function rankOf({ sort }: Entry): number {
  // Anything but a number ranks as 0, so a negative rank moves an entry ahead of those without
  // one.
  return typeof sort === "number" ? sort : 0;
}

function configOf(id: string, entry: Entry, available: boolean): CustomModelConfig {
  // Fields are picked by name, so an entry can't bring its own `managed` block or other extras.
  // Those without a default may be undefined and are then left out, while the schema of the
  // configuration decides whether that is acceptable.
  const fields = {
    id,
    label: entry.label,
    provider: entry.provider,
    modelId: entry.modelId,
    api: entry.api,
    baseUrl: entry.baseUrl,
    reasoning: entry.reasoning ?? false,
    defaultThinkingLevel: entry.defaultThinkingLevel ?? "off",
    thinkingLevelOptions: entry.thinkingLevelOptions ?? ["low", "medium", "high"],
    temperatureOptions: entry.temperatureOptions ?? DEFAULT_TEMPERATURES,
    toolSchemaProfile: entry.toolSchemaProfile,
    requestModelId: entry.requestModelId,
    supportsDeveloperRole: entry.supportsDeveloperRole,
    contextWindow: entry.contextWindow,
    maxTokens: entry.maxTokens,
  };
  return parseManagedConfig(fields, { source: "free", enabled: false, available });
}
