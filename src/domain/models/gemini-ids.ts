import type { BuiltInReasoningLevel } from "./settings";

export interface ModelIds {
  readonly modelId: string;
  readonly requestModelId?: string | undefined;
}

/** Gateways put their own names in front: "models/gemini-2.5-flash", "vendor_gemini-pro". */
const GEMINI_SEGMENT = /(?:^|[/_.:-])(gemini-(?:\d|flash|pro)[^/]*)$/i;
const GEMINI_4 = /^gemini-4-(argon|carbon|hydrogen)(?:$|[-_.:])/;

export function geminiModelId({ modelId, requestModelId = "" }: ModelIds): string | undefined {
  return geminiSegment(modelId) ?? geminiSegment(requestModelId);
}

/** The Gemini id of a model that is reached through Chat Completions. */
export function geminiOpenAIModelId(
  model: ModelIds & { readonly api: string },
): string | undefined {
  return model.api === "openai-completions" ? geminiModelId(model) : undefined;
}

/** The levels that a Gemini 4 model offers; nothing for any other id. */
export function gemini4ThinkingLevels(id: string): readonly BuiltInReasoningLevel[] | undefined {
  const variant = GEMINI_4.exec(geminiSegment(id)?.toLowerCase() ?? "")?.[1];
  if (variant === undefined) return undefined;
  return variant === "hydrogen" ? ["low", "medium", "high", "xhigh"] : ["low", "medium", "high"];
}

function geminiSegment(id: string): string | undefined {
  return GEMINI_SEGMENT.exec(id)?.[1];
}
