import type { AssistantMessage } from "@/agent/transport/messages/message";
import { type AgentContext, type AgentLoopConfig, type StreamFn, THINKING_OFF } from "./config";
import type { EmitAgentEvent } from "./events";
import { type AgentMessage, toolCallsOf } from "./messages";
import type { AgentTool } from "./tool";

interface ReplyRequest {
  readonly context: AgentContext;
  readonly config: AgentLoopConfig;
  /** What the run has added so far; a hook may have taken some of it out of the context. */
  readonly newMessages: readonly AgentMessage[];
  readonly emit: EmitAgentEvent;
  readonly signal: AbortSignal | undefined;
  readonly streamFn: StreamFn;
}

/** Streams one reply into the end of the context. */
export async function streamAssistantResponse(request: ReplyRequest): Promise<AssistantMessage> {
  const { context, config, newMessages, emit } = request;
  const { messages } = context;
  const stream = await openStream(request);
  const position = messages.length;
  let started = false;
  for await (const event of stream) {
    if (event.type === "done" || event.type === "error") break;
    if (event.type !== "start" && !started) continue;
    started = true;
    messages[position] = event.partial;
    const message = { ...event.partial };
    await emit(
      event.type === "start"
        ? { type: "message_start", message }
        : { type: "message_update", assistantMessageEvent: event, message },
    );
  }

  const earlier = [...messages.slice(0, position), ...newMessages];
  const reply = {
    ...withUniqueToolCallIds(withToolNames(await stream.result(), context.tools), earlier),
    thinkingLevel: config.reasoning ?? THINKING_OFF,
  };
  messages[position] = reply;
  if (!started) await emit({ type: "message_start", message: { ...reply } });
  await emit({ type: "message_end", message: reply });
  return reply;
}

async function openStream({ context, config, signal, streamFn }: ReplyRequest) {
  const { model, transformContext, convertToLlm, getApiKey } = config;
  const transformed = (await transformContext?.(context.messages, signal)) ?? context.messages;
  // A copy, since the request may be built when the context has grown by the reply.
  const messages = [...(await convertToLlm(transformed))];
  const apiKey = (await getApiKey?.(model.provider)) || config.apiKey;
  return streamFn(model, { messages }, { ...config, apiKey, signal });
}

const MAX_NAME_LENGTH = 64;

/**
 * Some models write "functions.read", " read" or "READ" for "read". Any other name that no tool can
 * have is replaced as well: providers refuse it when the reply is sent back.
 */
function withToolNames(
  reply: AssistantMessage,
  tools: readonly AgentTool[] = [],
): AssistantMessage {
  if (!reply.content.some(({ type }) => type === "toolCall")) return reply;
  const names = new Map(tools.map(({ name }) => [name.toLowerCase(), name]));
  const content = reply.content.map((block) => {
    if (block.type !== "toolCall") return block;
    const words = block.name.split(/[^\w-]+/).filter(Boolean);
    const known = words.flatMap((word) => names.get(word.toLowerCase()) ?? []);
    const name = known.at(-1) ?? words.join("_");
    return { ...block, name: name.slice(0, MAX_NAME_LENGTH) || "unknown" };
  });
  return { ...reply, content };
}

/**
 * Some providers number the calls of each reply from 0, while proposals, questions and the ids of
 * created objects are all keyed by the call's id. A repeat is renamed before anything reads it, so
 * its result carries the same id when both are sent back. Signatures stay on their blocks.
 */
function withUniqueToolCallIds(
  reply: AssistantMessage,
  earlier: readonly AgentMessage[],
): AssistantMessage {
  const ownIds = new Set(toolCallsOf(reply).map(({ id }) => id));
  if (ownIds.size === 0) return reply;
  const used = new Set(earlier.flatMap(toolCallsOf).map(({ id }) => id));
  const isFree = (id: string) => !used.has(id) && !ownIds.has(id);
  const content = reply.content.map((block) => {
    if (block.type !== "toolCall") return block;
    const call = used.has(block.id) ? { ...block, id: renumbered(block.id, isFree) } : block;
    used.add(call.id);
    return call;
  });
  return { ...reply, content };
}

/** Keeps the provider's form, such as "functions.read:0", which some models expect to see again. */
function renumbered(id: string, isFree: (id: string) => boolean): string {
  const stem = id.replace(/\d{1,9}$/, "");
  let number = 1;
  while (!isFree(`${stem}${number}`)) number += 1;
  return `${stem}${number}`;
}
