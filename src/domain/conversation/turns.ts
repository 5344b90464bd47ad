import { evenlyCutTexts, textEnd } from "@/domain/core/text/cut-text";
import { losesAttachments } from "./attachments/history";
import type { ChatMessage } from "./chat-message";
import { estimateChatMessagesTokens, type SentMessage } from "./token-estimate";

/** After so many, what goes along with the prompts may be what the model's provider refuses. */
const MAX_REFUSALS = 3;
const UNFINISHED_REPLY_END_LENGTH = 4000;
/** In characters or tokens. A longer text may be what a server finds too much. */
const SAFE_LENGTH = 2000;
const ATTACHMENTS_LEFT_OUT = "（当时的附件没有带入本轮）";

export type ConversationTurn = readonly [prompt: ChatMessage, reply: ChatMessage];

/** Each prompt that its own run's finished reply follows directly. Only these go to a model. */
export function completeConversationTurns(messages: readonly ChatMessage[]): ConversationTurn[] {
  return messages.flatMap((reply, at): ConversationTurn[] => {
    const prompt = messages[at - 1];
    const isTurn =
      prompt && isCompletePrompt(prompt) && isCompleteReply(reply) && prompt.runId === reply.runId;
    return isTurn ? [[prompt, reply]] : [];
  });
}

/** The messages of the newest turns that fit into the limit together, without gaps. */
export function fitCompleteTurns(messages: readonly ChatMessage[], limit: number): ChatMessage[] {
  const kept: ConversationTurn[] = [];
  let tokens = 0;
  for (const turn of completeConversationTurns(messages).reverse()) {
    tokens += estimateChatMessagesTokens(turn);
    if (tokens > limit) break;
    kept.push(turn);
  }
  return kept.reverse().flat();
}

export function isCompletePrompt({ role, status }: ChatMessage): boolean {
  return role === "user" && status === "complete";
}

/** A reply that was appended to a document is read there, and is not sent a second time. */
export function isCompleteReply(message: ChatMessage): boolean {
  return isAnswer(message) && message.appendedAt === undefined;
}

/** A prompt that is sent, or was, and what may go with it of the turns before. */
export interface NextPrompt extends SentMessage {
  readonly modelConfigId?: string | undefined;
  readonly maxLength: number;
  /** Earlier prompts that stay out. */
  readonly refused?: Iterable<string>;
}

export interface UnfinishedTurns {
  readonly prompts: readonly string[];
  readonly replies: readonly ChatMessage[];
  /** Where the last of them broke off. */
  readonly replyEnd: string;
  /** The finished reply before them, unless what goes with it is refused. */
  readonly answer: ChatMessage | undefined;
}

/**
 * The prompts whose runs were stopped or failed since the last answer, each once, however often it was
 * sent again. The history holds complete turns only, so without them a model can't know what "继续" means.
 */
export function unfinishedTurns(
  messages: readonly ChatMessage[],
  { content, attachments = [], modelConfigId, refused = [], ...next }: NextPrompt,
): UnfinishedTurns {
  const { answer, since } = sinceLastAnswer(messages, modelConfigId);
  const replies = since.filter(({ role }) => role === "assistant");
  const maxLength = isStuck(replies) ? Math.min(SAFE_LENGTH, next.maxLength) : next.maxLength;
  const lastText = replies.findLast((reply) => reply.content.trim() !== "")?.content ?? "";
  const endLength = Math.min(UNFINISHED_REPLY_END_LENGTH, Math.floor(maxLength / 4));
  const replyEnd = textEnd(lastText.trimEnd(), endLength);

  const asked = since.filter(({ role }) => role === "user");
  const moderated = since.filter((_, at) => isModerated(since[at + 1], modelConfigId));
  const texts = new Set(asked.toReversed().map((prompt) => prompt.content));
  const known = [content, ...refused, ...moderated.map((prompt) => prompt.content)];
  for (const text of known) texts.delete(text);
  const prompts = evenlyCutTexts([...texts].reverse(), maxLength - replyEnd.length);
  const hadFiles = prompts.length > 0 && losesAttachments(asked, [], attachments);
  return {
    prompts: hadFiles ? [...prompts, ATTACHMENTS_LEFT_OUT] : prompts,
    replies,
    replyEnd,
    answer,
  };
}

/** Ends early at the oldest of too many refusals, or else one text could block the chat for good. */
function sinceLastAnswer(messages: readonly ChatMessage[], modelConfigId: string | undefined) {
  let refusals = 0;
  const end = messages.findLastIndex((message) => {
    if (isRefused(message, modelConfigId)) refusals++;
    return isAnswer(message) || refusals === MAX_REFUSALS;
  });
  return { answer: messages.slice(end, end + 1).find(isAnswer), since: messages.slice(end + 1) };
}

/** Whether a server has failed at once time and again, as it may under a text that is too long for it. */
function isStuck(replies: readonly ChatMessage[]): boolean {
  const last = replies.slice(-MAX_REFUSALS);
  const isOverloaded = ({ error }: ChatMessage) =>
    error?.code === "server" || error?.status === 429;
  return (
    last.length === MAX_REFUSALS && last.every((reply) => isOverloaded(reply) && !hasBegun(reply))
  );
}

function hasBegun({ content, agentEvents = [] }: ChatMessage): boolean {
  return content !== "" || agentEvents.some(({ type }) => type === "tool-start");
}

/**
 * Unlike a stop, a lost connection or an empty balance, this may be due to what was sent. Without a status
 * the app itself has refused; 404 and 405 are about the address or the model.
 */
function isRefused(reply: ChatMessage, modelConfigId: string | undefined): boolean {
  const { code, status } = (reply.modelConfigId === modelConfigId && reply.error) || {};
  const isOfAddress = status === undefined || status === 404 || status === 405;
  return code === "protocol" || (code === "configuration" && !isOfAddress);
}

/** Whether the model's provider has refused the prompt itself. Only then is there a status. */
function isRefusedAtOnce(reply: ChatMessage, modelConfigId: string | undefined): boolean {
  const hasStatus = reply.error?.status !== undefined;
  return hasStatus && isRefused(reply, modelConfigId) && !hasBegun(reply);
}

/** Whether it was for what the prompt says. */
function isModerated(reply: ChatMessage | undefined, modelConfigId: string | undefined): boolean {
  return reply?.error?.code === "protocol" && isRefusedAtOnce(reply, modelConfigId);
}

/**
 * Lets the prompt of each complete turn begin with the unfinished turns before it, as its own run was told
 * of them. Else they would be forgotten one prompt later. What the next model's provider has refused stays
 * out, also where another model has answered it: it could block the chat for good.
 */
export function withUnfinishedTurns(
  messages: readonly ChatMessage[],
  { modelConfigId, maxLength }: Pick<NextPrompt, "modelConfigId" | "maxLength">,
): readonly ChatMessage[] {
  const answered = new Set(
    completeConversationTurns(messages).flatMap(([prompt, reply]) =>
      reply.modelConfigId === modelConfigId ? prompt.content : [],
    ),
  );
  const refused = new Set<string>();
  const joined = [...messages];
  for (const [at, reply] of messages.entries()) {
    const [before, prompt] = [messages[at - 2], messages[at - 1]];
    if (prompt?.role !== "user") continue;
    const isCause =
      isModerated(reply, modelConfigId) ||
      (isRefusedAtOnce(reply, modelConfigId) && estimateChatMessagesTokens([prompt]) > SAFE_LENGTH);
    // When a prompt that the model has also answered, such as "继续", is refused, it is for something else.
    if (isCause && !answered.has(prompt.content)) refused.add(prompt.content);
    if (!isAnswer(reply)) continue;
    if (refused.has(prompt.content)) {
      joined[at] = { ...reply, status: "error" };
      continue;
    }
    if (!before || isAnswer(before)) continue;
    const { prompts, replyEnd } = unfinishedTurns(messages.slice(0, at - 1), {
      ...prompt,
      modelConfigId: reply.modelConfigId,
      maxLength,
      refused: reply.modelConfigId === modelConfigId ? [] : refused,
    });
    if (prompts.length === 0 && replyEnd === "") continue;
    const brokenOff = `（运行在这里中断了。${replyEnd && `当时的回复停在：\n${replyEnd}\n`}）`;
    joined[at - 1] = { ...prompt, content: [...prompts, brokenOff, prompt.content].join("\n\n") };
  }
  return joined;
}

/** Whether a run has ended with this reply. */
export function isAnswer({ role, status }: ChatMessage): boolean {
  return role === "assistant" && status === "complete";
}
