import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { CapabilityQuery } from "@/domain/models/capabilities";
import {
  type ContextUsageMeasurement,
  latestModelContextTokens,
  measureContextUsage,
} from "@/domain/models/context-usage";

export function contextUsageMeasurement(input: {
  readonly messages: readonly ChatMessage[];
  readonly model?: (CapabilityQuery & { readonly id: string }) | undefined;
  readonly budgetTokens: number;
}): ContextUsageMeasurement {
  const { messages, model, budgetTokens } = input;
  const reading = latestModelContextTokens(messages, model?.id);
  return measureContextUsage({ model, budgetTokens, reading });
}
