import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";

/** The prompt "问<n>" and the finished reply "答<n>" of the run "run_<n>". */
export function chatTurn(
  n: number,
  reply: Partial<ChatMessage> = {},
  prompt: Partial<ChatMessage> = {},
): [ChatMessage, ChatMessage] {
  const runId = `run_${n}`;
  const createdAt = new Date(Date.UTC(2026, 0, 1, 0, n)).toISOString();
  const shared = { runId, status: "complete", createdAt, proposalIds: [] } as const;
  return [
    { ...shared, id: `${runId}:user`, role: "user", content: `问${n}`, ...prompt },
    { ...shared, id: `${runId}:assistant`, role: "assistant", content: `答${n}`, ...reply },
  ];
}

/** Turns 1 to `count`, each with a reply of about `replyTokens`. */
export function chatTurns(count: number, replyTokens = 0): ChatMessage[] {
  return Array.from({ length: count }, (_, at) =>
    chatTurn(at + 1, { content: `答${at + 1}${"雨".repeat(replyTokens)}` }),
  ).flat();
}

export function imageAttachment(id: string, size = 100): PromptAttachment {
  const picture = { digest: "a".repeat(64), width: 1, height: 1 };
  return { id, name: `${id}.png`, size, kind: "image", mediaType: "image/png", ...picture };
}

export function textFileAttachment(id: string, content: string): PromptAttachment {
  return { id, name: `${id}.txt`, size: 1, kind: "text", mediaType: "text/plain", content };
}
