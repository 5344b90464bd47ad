import type { ChatMessage } from "@/domain/conversation/chat-message";
import { isToolEvent, type ProcessEvent } from "./events";
import { endedCalls, refusedChanges } from "./refused-changes";

const MODEL_QUEUE_LABEL_DELAY_MS = 10_000;
const REFUSAL_NOTES = { none: "", some: " · 有修改失败", all: " · 没有修改任何内容" };

/** The line above a reply's process; `now` is in milliseconds since the epoch. */
export function processingLabel(
  message: ChatMessage,
  events: readonly ProcessEvent[],
  now: number,
): string {
  const elapsed = processElapsedMs(message, events, now);
  const seconds = Math.max(1, Math.ceil(elapsed / 1000));
  if (message.status !== "streaming") {
    // The reply's last words may speak of changes that were refused.
    const refused = message.status === "complete" ? refusedChanges(endedCalls(events)) : "none";
    return `已处理 ${seconds}s${REFUSAL_NOTES[refused]}`;
  }
  if (message.contextCompactions?.some(({ status }) => status === "running")) return "压缩上下文中";
  const retry = retryLabel(message, events, now);
  if (retry) return retry;
  const isQueued = elapsed >= MODEL_QUEUE_LABEL_DELAY_MS && !hasOutput(message, events);
  return isQueued ? `模型排队中 · 已等待 ${seconds}s` : `已处理 ${seconds}s`;
}

/** Zero when a time is unreadable, or when a finished reply has no record of its end. */
function processElapsedMs(message: ChatMessage, events: readonly ProcessEvent[], now: number) {
  const end =
    message.status === "streaming"
      ? now
      : Date.parse(events.findLast(({ type }) => type === "run-end")?.occurredAt ?? "");
  return Math.max(0, end - Date.parse(message.createdAt)) || 0;
}

function retryLabel(message: ChatMessage, events: readonly ProcessEvent[], now: number) {
  const retry = events.findLast(
    ({ type }) =>
      type === "retry-scheduled" ||
      type === "tool-start" ||
      type === "thinking-delta" ||
      type === "text-delta",
  );
  if (retry?.type !== "retry-scheduled") return undefined;
  // Neither event list keeps streamed text, so the steps tell whether some has arrived.
  const hasAnswered = message.processingSteps?.some(
    ({ type, createdAt }) => type === "response" && createdAt > retry.occurredAt,
  );
  if (hasAnswered) return undefined;
  const attempt = `（第 ${Math.max(1, retry.nextAttempt - 1)}/${Math.max(1, retry.maxAttempts - 1)} 次）`;
  const seconds = Math.ceil((Date.parse(retry.retryAt) - now) / 1000);
  return seconds > 0 ? `网络波动，${seconds}s 后重试${attempt}` : `正在重试${attempt}`;
}

function hasOutput(
  { content, processingSteps = [] }: ChatMessage,
  events: readonly ProcessEvent[],
) {
  return (
    processingSteps.some((step) =>
      "content" in step ? step.content !== "" : step.type === "tool",
    ) ||
    content.trim() !== "" ||
    events.some((event) =>
      "delta" in event ? event.delta !== "" : isToolEvent(event) || event.type === "subagent",
    )
  );
}
