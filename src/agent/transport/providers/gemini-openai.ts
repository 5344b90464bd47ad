import { list, record } from "@/agent/transport/http/json-values";
import type { Payload } from "@/agent/transport/stream/model-api";
import { geminiOpenAIModelId } from "@/domain/models/gemini-ids";
import type { CustomModelConfig } from "@/domain/models/settings";
import { mapEntries, moveTokenLimit, renameRole } from "./body-edits";

/** Gateways that put Gemini behind Chat Completions know only the API's older fields. */
export function applyGeminiOpenAIParameters(body: Payload, model: CustomModelConfig): void {
  if (!geminiOpenAIModelId(model)) return;
  moveTokenLimit(body, "max_completion_tokens", "max_tokens");
  delete body.store;
  if (model.supportsDeveloperRole !== true) renameRole(body, "developer", "system");
  nameToolResults(body);
}

/** Gemini matches a result to its call by the tool's name. */
function nameToolResults(body: Payload): void {
  const nameById = new Map<unknown, string>();
  mapEntries(body, "messages", (message) => {
    const calls = message.role === "assistant" ? list(message.tool_calls).map(record) : [];
    for (const call of calls) {
      const { name } = record(call.function);
      if (typeof call.id === "string" && typeof name === "string") nameById.set(call.id, name);
    }
    const name = message.role === "tool" ? nameById.get(message.tool_call_id) : undefined;
    return name === undefined ? message : { ...message, name };
  });
}
