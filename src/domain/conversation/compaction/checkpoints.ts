import { attachmentTextLength } from "@/domain/conversation/attachments/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { completeConversationTurns } from "@/domain/conversation/turns";
import { QuillmereError } from "@/domain/core/app-error";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import type { ConversationCheckpoint } from "./context-compaction";

export interface RestoredContext {
  readonly checkpoint?: ConversationCheckpoint;
  /** The complete turns that the checkpoint does not cover. */
  readonly history: readonly ChatMessage[];
}

const CHECKPOINT_PREFIX =
  "以下是较早对话的检查点。仅用于延续任务，不代表已读取当前作品或已获写入授权；引用、修改前请重新读取，以作品当前内容为准。";

const RESTORE_MAX_MESSAGES = 2000;
const RESTORE_MAX_MESSAGE_LENGTH = 1_000_000;
const RESTORE_MAX_TOTAL_LENGTH = 4_000_000;

/** Only the newest checkpoint counts: when that is no longer valid, all turns are restored. */
export function restoreConversationContext(messages: readonly ChatMessage[]): RestoredContext {
  const checkpoint = newestCheckpoint(messages);
  const kept = checkpoint && messagesAfter(checkpoint, messages);
  const history = completeConversationTurns(kept ?? messages).flat();
  const restored: RestoredContext = checkpoint && kept ? { checkpoint, history } : { history };
  assertWithinRestoreLimits(withCheckpoint(history, restored.checkpoint));
  return restored;
}

export function withCheckpoint(
  history: readonly ChatMessage[],
  checkpoint: ConversationCheckpoint | undefined,
): readonly ChatMessage[] {
  return checkpoint ? [checkpointMessage(checkpoint), ...history] : history;
}

/** What a model reads in place of the summarised turns. */
function checkpointMessage({ summary, createdAt }: ConversationCheckpoint): ChatMessage {
  return {
    id: "context-checkpoint",
    role: "user",
    content: `${CHECKPOINT_PREFIX}\n\n<summary>\n${summary}\n</summary>`,
    status: "complete",
    createdAt,
    proposalIds: [],
  };
}

/** Stored checkpoints hold this hash, so the hashed text must never change by a byte. */
export function coveredMessagesFingerprint(messages: readonly Pick<ChatMessage, "id">[]): string {
  return sha256Hex(utf8Encode(JSON.stringify(messages.map(({ id }) => id))));
}

function newestCheckpoint(messages: readonly ChatMessage[]): ConversationCheckpoint | undefined {
  return messages
    .filter(({ role, remote }) => role === "assistant" && !remote)
    .flatMap(({ contextCompactions = [] }) => contextCompactions)
    .findLast(({ status, checkpoint }) => status === "completed" && checkpoint)?.checkpoint;
}

/** Undefined when the first kept prompt is gone, or the messages before it have changed. */
function messagesAfter(
  checkpoint: ConversationCheckpoint,
  messages: readonly ChatMessage[],
): readonly ChatMessage[] | undefined {
  const kept = messagesFrom(checkpoint, messages);
  if (!kept) return undefined;
  const covered = messages.slice(0, messages.length - kept.length);
  return coveredMessagesFingerprint(covered) === checkpoint.coveredFingerprint ? kept : undefined;
}

/** From the first prompt on that the checkpoint keeps; undefined when that is not among them. */
export function messagesFrom(
  { firstKeptRunId, firstKeptCreatedAt }: ConversationCheckpoint,
  messages: readonly ChatMessage[],
): readonly ChatMessage[] | undefined {
  const boundary = messages.findIndex(
    ({ role, runId, createdAt }) =>
      role === "user" &&
      (firstKeptRunId === undefined ? createdAt === firstKeptCreatedAt : runId === firstKeptRunId),
  );
  return boundary < 0 ? undefined : messages.slice(boundary);
}

function assertWithinRestoreLimits(messages: readonly ChatMessage[]): void {
  const lengths = messages.map(
    ({ content, attachments = [] }) => content.length + attachmentTextLength(attachments),
  );
  if (
    messages.length > RESTORE_MAX_MESSAGES ||
    lengths.some((length) => length > RESTORE_MAX_MESSAGE_LENGTH) ||
    lengths.reduce((sum, length) => sum + length, 0) > RESTORE_MAX_TOTAL_LENGTH
  ) {
    throw new QuillmereError(
      "configuration",
      "会话超过上下文恢复上限，请新建会话并带上需要的要点。原会话已保留。",
    );
  }
}
