import { type JsonRecord, parsedJson, record } from "@/agent/transport/http/json-values";
import { cancelBody, peekRefusal } from "@/agent/transport/http/response-body";
import type { ModelCapabilities } from "@/domain/models/capabilities";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { HttpFetch, HttpRequest } from "@/platform/platform";

const LIMIT_FIELDS = ["max_tokens", "max_completion_tokens", "max_output_tokens"];
const GOOGLE_FIELD = "maxOutputTokens";
const REFUSALS = [400, 422];

/**
 * Sends a request once more without its output limit when the server refuses it and names the
 * limit. Later requests go without one from the start. Only our own default limit is dropped, and
 * only where the API takes a request without one.
 */
export function withOptionalTokenLimit(
  fetch: HttpFetch,
  { api, maxTokens }: CustomModelConfig,
  { source }: Pick<ModelCapabilities, "source">,
): HttpFetch {
  const isDefault = maxTokens === undefined && source === "default";
  if (!isDefault || api === "anthropic-messages") return fetch;
  let isRefused = false;
  return async (url, request = {}) => {
    const sendUnlimited = () => fetch(url, { ...request, body: withoutTokenLimit(request.body) });
    if (isRefused) return sendUnlimited();
    const answer = await fetch(url, request);
    if (!REFUSALS.includes(answer.status)) return answer;
    const { text, response } = await peekRefusal(answer, request.signal);
    if (!namesTokenLimit(text, payloadOf(request.body))) return response;
    cancelBody(response.body);
    isRefused = true;
    return sendUnlimited();
  };
}

/** By its field, or by the number that was sent. */
function namesTokenLimit(refusal: string, payload: JsonRecord): boolean {
  const limits = [
    ...LIMIT_FIELDS.map((field) => payload[field]),
    record(payload.generationConfig)[GOOGLE_FIELD],
  ];
  const limit = limits.find((value) => typeof value === "number");
  const names = [...LIMIT_FIELDS, GOOGLE_FIELD, String(limit)];
  return limit !== undefined && names.some((name) => refusal.includes(name));
}

function withoutTokenLimit(body: HttpRequest["body"]): string {
  const { generationConfig, ...payload } = payloadOf(body);
  const kept = withoutFields(payload, LIMIT_FIELDS);
  if (generationConfig === undefined) return JSON.stringify(kept);
  const config = withoutFields(record(generationConfig), [GOOGLE_FIELD]);
  return JSON.stringify({ ...kept, generationConfig: config });
}

function payloadOf(body: HttpRequest["body"]): JsonRecord {
  return record(parsedJson(String(body)));
}

function withoutFields(value: JsonRecord, fields: readonly string[]): JsonRecord {
  return Object.fromEntries(Object.entries(value).filter(([name]) => !fields.includes(name)));
}
