import type { ToolDeclaration } from "@/agent/transport/messages/message";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import {
  estimateChatMessageTokens,
  estimateTextTokens,
} from "@/domain/conversation/token-estimate";

/** Of all that a run's first request carries besides the history. */
export function estimateFixedTokens(
  agent: { readonly systemPrompt: string; readonly tools: readonly ToolDeclaration[] },
  run: {
    readonly userMessage: string;
    readonly attachments?: readonly PromptAttachment[] | undefined;
  },
): number {
  const { userMessage: content, attachments = [] } = run;
  const declared = JSON.stringify(
    agent.tools.map(({ name, description, parameters }) => ({ name, description, parameters })),
  );
  return (
    estimateTextTokens(agent.systemPrompt + declared) +
    estimateChatMessageTokens({ content, attachments })
  );
}
