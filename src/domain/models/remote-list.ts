import * as v from "valibot";
import { QuillmereError } from "@/domain/core/app-error";
import { textSchema, trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { isRecord } from "@/domain/core/is-record";
import { parse, type RecordOf } from "@/domain/core/schema";
import { textStart } from "@/domain/core/text/cut-text";
import type { ModelService } from "./providers";
import {
  priceSchema,
  SUPPORTED_MODEL_APIS,
  temperatureOptionsSchema,
  thinkingLevelOptionsSchema,
  type WireApi,
} from "./settings";

/** A model that a provider says it serves. */
export interface RemoteModel extends RemoteModelMetadata {
  readonly id: string;
  /** Only where it differs from the id. */
  readonly label?: string;
}

export type RemoteModelMetadata = RecordOf<typeof metadataSchema>;

/** Which service to ask. Without a typed key, the one saved under `modelConfigId` is sent. */
export interface RemoteModelsRequest extends ModelService {
  readonly modelConfigId: string;
}

export const REMOTE_MODEL_LIST_MAX_ITEMS = 2000;
const MAX_ID_LENGTH = 240;
const MAX_LABEL_LENGTH = 120;

const METADATA_FIELDS = {
  api: v.picklist(SUPPORTED_MODEL_APIS),
  sort: wholeNumberSchema(0),
  provider: trimmedTextSchema(1, 120),
  reasoning: v.boolean(),
  thinkingLevelOptions: thinkingLevelOptionsSchema,
  defaultThinkingLevel: textSchema(1, 64),
  temperatureOptions: temperatureOptionsSchema,
  requestModelId: trimmedTextSchema(1, 240),
  supportsDeveloperRole: v.boolean(),
  toolSchemaProfile: v.picklist(["native", "portable"]),
  contextWindow: wholeNumberSchema(1),
  maxTokens: wholeNumberSchema(1),
  // 1 means "not available".
  status: v.pipe(v.number(), v.integer()),
  input: priceSchema,
  output: priceSchema,
  cache: priceSchema,
};
const metadataSchema = v.partial(v.object(METADATA_FIELDS));

const METADATA_ALIASES: Readonly<Record<string, readonly string[]>> = {
  thinkingLevelOptions: ["thinking_level_options"],
  defaultThinkingLevel: ["default_thinking_level"],
  temperatureOptions: ["temperature_options"],
  requestModelId: ["request_model_id"],
  supportsDeveloperRole: ["supports_developer_role"],
  toolSchemaProfile: ["tool_schema_profile"],
  contextWindow: ["context_window", "context_length", "inputTokenLimit"],
  maxTokens: ["max_tokens", "max_output_tokens", "outputTokenLimit"],
};

/** The models in one page of a provider's list. A page of an unknown shape has none. */
export function parseRemoteModelList(payload: unknown): readonly RemoteModel[] {
  const models = new Map<string, RemoteModel>();
  for (const item of listedItems(payload)) {
    const model = parseRemoteModelItem(item);
    if (model && !models.has(model.id)) models.set(model.id, model);
    if (models.size === REMOTE_MODEL_LIST_MAX_ITEMS) break;
  }
  return sortedById(models.values());
}

export function sortedById(models: Iterable<RemoteModel>): readonly RemoteModel[] {
  const { compare } = new Intl.Collator();
  return [...models].sort((a, b) => compare(a.id, b.id));
}

/** Where the next page starts, or "" after the last one. */
export function nextPageCursor(payload: unknown, api: WireApi): string {
  if (!isRecord(payload)) return "";
  if (api === "google-generative-ai") return firstText(payload.nextPageToken);
  if (payload.has_more !== true) return "";
  const cursor = firstText(payload.last_id);
  if (cursor === "") throw new QuillmereError("protocol", "模型列表缺少分页标识。");
  return cursor;
}

/** Each field is checked alone, so that one odd value doesn't cost a model its other fields. */
function remoteModelMetadata(item: unknown): RemoteModelMetadata {
  if (!isRecord(item)) return {};
  const valid = Object.entries(METADATA_FIELDS).flatMap(([field, schema]) => {
    const name = [field, ...(METADATA_ALIASES[field] ?? [])].find(
      (name) => item[name] !== undefined,
    );
    return name !== undefined && v.is(schema, item[name]) ? [[field, item[name]]] : [];
  });
  return parse(metadataSchema, Object.fromEntries(valid));
}

function listedItems(payload: unknown): readonly unknown[] {
  const candidates = isRecord(payload) ? [payload.data, payload.models] : [payload];
  return candidates.find(Array.isArray) ?? [];
}

function parseRemoteModelItem(item: unknown): RemoteModel | null {
  if (typeof item === "string") return parseRemoteModelItem({ id: item });
  if (!isRecord(item) || !generatesText(item.supportedGenerationMethods)) return null;
  const id = firstText(item.id, item.name)
    .trim()
    .replace(/^models\//, "");
  if (id === "" || id.length > MAX_ID_LENGTH) return null;
  const label = firstText(item.label, item.display_name, item.displayName).trim();
  const metadata = remoteModelMetadata(item);
  if (label === "" || label === id) return { id, ...metadata };
  return { id, label: textStart(label, MAX_LABEL_LENGTH), ...metadata };
}

/** Google also lists its embedding models. */
function generatesText(methods: unknown): boolean {
  if (!Array.isArray(methods)) return true;
  return methods.includes("generateContent") || methods.includes("streamGenerateContent");
}

function firstText(...values: readonly unknown[]): string {
  return values.find((value) => typeof value === "string") ?? "";
}
