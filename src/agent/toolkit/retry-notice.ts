import { isUpstreamTimeout } from "@/agent/loop/retry/classification";
import type { RetrySchedule } from "@/agent/loop/retry/turn-retries";
import { MALFORMED_CALL } from "@/agent/transport/http/failure-texts";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import { modelRequestTimeout } from "@/domain/models/request-timeout";

/** Tells the author why a turn is repeated. `connection` names a failure of the line itself. */
export function retryNotice(
  { nextAttempt, maxAttempts }: RetrySchedule,
  failed: AssistantMessage,
  connection: string,
): string {
  const cause = knownCause(failed) ?? connection;
  return `${cause}，将进行第 ${nextAttempt - 1}/${maxAttempts - 1} 次重试。`;
}

function knownCause(failed: AssistantMessage): string | undefined {
  const timeout = modelRequestTimeout(failed);
  if (timeout) return `模型超过 ${timeout.window}没有返回新内容`;
  if (isUpstreamTimeout(failed)) return "小站等待上游模型超时";
  if (failed.errorMessage?.includes(MALFORMED_CALL)) return "模型没能正确发出工具调用";
  const { code } = safeAgentMessageError(failed);
  if (code === "rate-limit") return "模型服务限制了请求频率";
  return code === "server" ? "模型服务暂时不可用" : undefined;
}
