import { record } from "@/agent/transport/http/json-values";
import type { Payload } from "@/agent/transport/stream/model-api";
import { QuillmereError } from "@/domain/core/app-error";
import { geminiModelId, type ModelIds } from "@/domain/models/gemini-ids";
import { gemini4ThinkingLevel, thinkingBudget } from "./thinking-levels";

export function googleThinkingParameters(body: Payload, model: ModelIds, level: string): void {
  const thinkingConfig = thinkingConfigOf(model, level);
  body.generationConfig = { ...record(body.generationConfig), thinkingConfig };
}

/** From Gemini 3 on a model takes a level; older ones take a budget. */
function thinkingConfigOf(model: ModelIds, level: string): Payload {
  const named = gemini4ThinkingLevel(model, level) ?? gemini3ThinkingLevel(model, level);
  if (named) return { includeThoughts: true, thinkingLevel: named.toUpperCase() };
  if (level === "off") return { includeThoughts: false, thinkingBudget: 0 };
  return { includeThoughts: true, thinkingBudget: thinkingBudget(level) };
}

function gemini3ThinkingLevel(model: ModelIds, level: string): string | undefined {
  const id = (geminiModelId(model) ?? model.modelId).toLowerCase();
  if (!id.includes("gemini-3")) return undefined;
  if (level === "off") {
    throw new QuillmereError("configuration", "Gemini 3 不能完全关闭思考，请选择最低思考等级。");
  }
  if (!["minimal", "low", "medium"].includes(level)) return "high";
  return id.includes("pro") ? "low" : level;
}
