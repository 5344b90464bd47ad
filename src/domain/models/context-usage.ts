import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  type CapabilityQuery,
  DEFAULT_MODEL_CONTEXT_WINDOW,
  resolveModelCapabilities,
} from "./capabilities";
import { resolveContextBudget } from "./context-budget";

export interface ContextTokenReading {
  readonly tokens: number;
  /** Reported by the last request, or estimated after the last summary. */
  readonly source: "measured" | "compaction";
}

/** How full a model's context window is. */
export type ContextUsageMeasurement = ContextLimits &
  (
    | { readonly state: "no-model" | "unmeasured" }
    | {
        readonly state: "measured" | "over-limit";
        readonly usedTokens: number;
        readonly source: ContextTokenReading["source"];
        /** Of the window, not of the working budget; not capped. */
        readonly usedPercentage: number;
        readonly remainingPercentage: number;
      }
  );

interface ContextLimits {
  readonly contextWindow: number;
  /** False when the window is only our default for a model that we don't know. */
  readonly windowKnown: boolean;
  readonly working: number;
  readonly summarizeAt: number;
  /** The share of the usage ring to draw, from 0 to 1. */
  readonly drawRatio: number;
}

/** What this model's last reply on this device says of the size of the context. */
export function latestModelContextTokens(
  messages: readonly ChatMessage[],
  modelConfigId?: string,
): ContextTokenReading | undefined {
  if (!modelConfigId) return undefined;
  const reply = messages.findLast(
    (message) =>
      message.role === "assistant" &&
      message.remote === undefined &&
      message.modelConfigId === modelConfigId &&
      (message.contextTokens !== undefined || message.status !== "streaming"),
  );
  const tokens = reply?.contextTokens;
  if (!tokens) return undefined;
  const summary = reply.contextCompactions?.findLast(
    ({ status, omittedTurns, tokensAfter }) =>
      status === "completed" && omittedTurns === undefined && tokensAfter !== undefined,
  );
  return { tokens, source: summary?.tokensAfter === tokens ? "compaction" : "measured" };
}

export function measureContextUsage(input: {
  readonly model?: CapabilityQuery | undefined;
  readonly budgetTokens: number;
  readonly reading?: ContextTokenReading | undefined;
}): ContextUsageMeasurement {
  const { model, budgetTokens, reading } = input;
  const capabilities = model && resolveModelCapabilities(model);
  const contextWindow = capabilities?.contextWindow ?? DEFAULT_MODEL_CONTEXT_WINDOW;
  const budget = resolveContextBudget(capabilities ?? { contextWindow }, { budgetTokens });
  const limits = {
    contextWindow,
    windowKnown: model?.contextWindow !== undefined || capabilities?.source !== "default",
    working: budget.working,
    summarizeAt: budget.summarizeAt,
  };
  if (!model) return { state: "no-model", ...limits, drawRatio: 0 };
  if (!reading) return { state: "unmeasured", ...limits, drawRatio: 0 };

  const ratio = reading.tokens / contextWindow;
  return {
    state: ratio > 1 ? "over-limit" : "measured",
    ...limits,
    drawRatio: Math.min(1, ratio),
    usedTokens: reading.tokens,
    source: reading.source,
    usedPercentage: ratio * 100,
    remainingPercentage: Math.max(0, 100 - ratio * 100),
  };
}
