import { endWithError } from "@/agent/standalone/end-with-error";
import { throwIfAborted } from "@/agent/transport/http/abort";
import type { AssistantContent, AssistantMessage } from "@/agent/transport/messages/message";
import type { AssistantMessageEventStream } from "@/agent/transport/stream/assistant-stream";
import { CHARACTERS_PER_TOKEN, tokensOf } from "./usage-estimate";

export interface Pacing {
  /** The bounds of a chunk. */
  readonly minTokens: number;
  readonly maxTokens: number;
  /** 0 plays without pauses. */
  readonly tokensPerSecond: number;
}

/** Streams a finished reply as a provider would. Each event has its own copy of the partial reply. */
export async function playBack(
  stream: AssistantMessageEventStream,
  message: AssistantMessage,
  pacing: Pacing,
  signal: AbortSignal = new AbortController().signal,
): Promise<void> {
  const content: AssistantContent[] = [];
  const partial = (): AssistantMessage => ({
    ...message,
    content: [...content],
    stopReason: "pending",
  });

  async function playBlock(block: AssistantContent, contentIndex: number): Promise<void> {
    const kind = block.type === "toolCall" ? "toolcall" : block.type;
    const text = streamedText(block);
    let played = 0;
    content[contentIndex] = blockSoFar(block, "");
    stream.push({ type: `${kind}_start`, contentIndex, partial: partial() });
    for (const delta of chunksOf(text, pacing)) {
      await pause(delta, pacing);
      throwIfAborted(signal);
      played += delta.length;
      content[contentIndex] = blockSoFar(block, text.slice(0, played));
      stream.push({ type: `${kind}_delta`, contentIndex, delta, partial: partial() });
    }
    content[contentIndex] = block;
    if (block.type === "toolCall") {
      stream.push({ type: "toolcall_end", contentIndex, toolCall: block, partial: partial() });
    } else {
      stream.push({ type: `${block.type}_end`, contentIndex, content: text, partial: partial() });
    }
  }

  try {
    throwIfAborted(signal);
    stream.push({ type: "start", partial: partial() });
    for (const [contentIndex, block] of message.content.entries()) {
      throwIfAborted(signal);
      await playBlock(block, contentIndex);
    }
  } catch (failure) {
    if (!signal.aborted) throw failure;
    const aborted = { stopReason: "aborted", errorMessage: "Request was aborted" } as const;
    return endWithError(stream, { ...partial(), ...aborted, timestamp: Date.now() });
  }

  const reason = message.stopReason;
  if (reason === "pending") throw new Error("Faux response ended without a stop reason");
  if (reason === "error" || reason === "aborted") return endWithError(stream, message);
  stream.push({ type: "done", reason, message });
  stream.end(message);
}

function streamedText(block: AssistantContent): string {
  if (block.type === "toolCall") return JSON.stringify(block.arguments);
  return block.type === "text" ? block.text : block.thinking;
}

function blockSoFar(block: AssistantContent, text: string): AssistantContent {
  if (block.type === "text") return { type: "text", text };
  if (block.type === "thinking") return { type: "thinking", thinking: text };
  return { type: "toolCall", id: block.id, name: block.name, arguments: {} };
}

/** An empty text gives one empty chunk. */
function chunksOf(text: string, { minTokens, maxTokens }: Pacing): string[] {
  const chunks: string[] = [];
  let start = 0;
  do {
    const tokens = minTokens + Math.floor(Math.random() * (maxTokens - minTokens + 1));
    const end = start + tokens * CHARACTERS_PER_TOKEN;
    chunks.push(text.slice(start, end));
    start = end;
  } while (start < text.length);
  return chunks;
}

async function pause(chunk: string, { tokensPerSecond }: Pacing): Promise<void> {
  if (!(tokensPerSecond > 0)) return;
  const delayMs = (tokensOf(chunk.length) / tokensPerSecond) * 1000;
  await new Promise((resume) => setTimeout(resume, delayMs));
}
