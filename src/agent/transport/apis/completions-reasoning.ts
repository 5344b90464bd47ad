// Providers send reasoning as `reasoning_content`, or as `reasoning` and `reasoning_details`, and
// want it back in the same form. The thinking block's signature remembers the second form.
import { type JsonRecord, list, record, str } from "@/agent/transport/http/json-values";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import type { ModelIdentity } from "@/agent/transport/messages/model";

export const THINKING_KEY = "thinking";

const SIGNATURE_TYPE = "completions-reasoning";
const DETAIL_TYPES: ReadonlySet<unknown> = new Set([
  "reasoning.text",
  "reasoning.summary",
  "reasoning.encrypted",
]);

/** Folds the reasoning of one delta; `kept` collects the details of the whole reply. */
export function consumeCompletionsReasoning(
  delta: JsonRecord,
  state: MobileStreamState,
  kept: JsonRecord[],
): void {
  if (!delta.reasoning_content && !delta.reasoning && !delta.reasoning_details) return;
  const details = list(delta.reasoning_details)
    .map(record)
    .filter(({ type }) => DETAIL_TYPES.has(type));
  const reasoning = str(delta.reasoning);
  const text = str(delta.reasoning_content) || reasoning || details.map(detailText).join("");
  if (text === "" && details.length === 0) return;
  state.text(THINKING_KEY, text, true);
  if (reasoning === "" && details.length === 0) return;
  kept.push(...details);
  state.signLater(THINKING_KEY, () => JSON.stringify({ type: SIGNATURE_TYPE, details: kept }));
}

function detailText(detail: JsonRecord): string {
  if (detail.redacted === true) return "";
  if (detail.type === "reasoning.text") return str(detail.text);
  return detail.type === "reasoning.summary" ? str(detail.summary) : "";
}

/** The reasoning fields of an earlier reply. Its details go back only to the model that made them. */
export function completionsReasoningHistory(
  message: AssistantMessage,
  model: ModelIdentity,
): JsonRecord {
  const blocks = message.content.filter((block) => block.type === "thinking");
  const text = blocks.map((block) => (block.redacted ? "" : block.thinking)).join("");
  const isOwn =
    message.api === model.api && message.provider === model.provider && message.model === model.id;
  const signatures = (isOwn ? blocks : [])
    .map(({ thinkingSignature }) => record(JSON.parse(thinkingSignature || "{}")))
    .filter(({ type }) => type === SIGNATURE_TYPE);
  const details = signatures.flatMap((signature) => list(signature.details));
  return {
    ...(text !== "" && { [signatures.length > 0 ? "reasoning" : "reasoning_content"]: text }),
    ...(details.length > 0 && { reasoning_details: details }),
  };
}
