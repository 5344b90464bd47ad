import { isFailedReply } from "@/agent/loop/messages";
import type { AssistantMessage } from "@/agent/transport/messages/message";

/** The size of the context after this reply, as its provider counted it. */
export function assistantContextTokens(message: AssistantMessage): number | undefined {
  if (isFailedReply(message)) return undefined;
  const { totalTokens, input, output, cacheRead, cacheWrite } = message.usage;
  const total = totalTokens > 0 ? totalTokens : input + output + cacheRead + cacheWrite;
  return Number.isSafeInteger(total) && total > 0 ? total : undefined;
}
