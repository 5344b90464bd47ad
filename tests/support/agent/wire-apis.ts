import { anthropicMessagesMobileApi } from "@/agent/transport/apis/anthropic";
import { openAICompletionsMobileApi } from "@/agent/transport/apis/completions";
import { googleGenerativeAIMobileApi } from "@/agent/transport/apis/google";
import { openAIResponsesMobileApi } from "@/agent/transport/apis/responses";
import type { AssistantMessage, Message } from "@/agent/transport/messages/message";
import type { Model } from "@/agent/transport/messages/model";
import type {
  AssistantMessageEvent,
  AssistantMessageEventStream,
} from "@/agent/transport/stream/assistant-stream";
import type { HttpFetch } from "@/platform/platform";

export const WIRE_APIS = {
  "openai-completions": openAICompletionsMobileApi,
  "openai-responses": openAIResponsesMobileApi,
  "anthropic-messages": anthropicMessagesMobileApi,
  "google-generative-ai": googleGenerativeAIMobileApi,
};

export type WireApiId = keyof typeof WIRE_APIS;

export const WIRE_API_IDS = Object.keys(WIRE_APIS) as WireApiId[];

export const HELLO: Message = { role: "user", content: "你好", timestamp: 1 };

export function modelOf(api: WireApiId, changes: Partial<Model> = {}): Model {
  return {
    id: "test-model",
    name: "Test",
    api,
    provider: "test",
    baseUrl: "https://models.example/v1",
    reasoning: true,
    input: ["text", "image"],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow: 128_000,
    maxTokens: 8192,
    ...changes,
  };
}

export function sseText(records: readonly unknown[]): string {
  return records.map((record) => `data: ${JSON.stringify(record)}\n\n`).join("");
}

/** Answers every request with this body, in chunks of the sizes that `nextSize` gives. */
export function fetchOf(
  body: string | Uint8Array,
  { status = 200, nextSize = () => Infinity }: { status?: number; nextSize?: () => number } = {},
): HttpFetch {
  const bytes = typeof body === "string" ? new TextEncoder().encode(body) : body;
  return async () => {
    let at = 0;
    const chunks = new ReadableStream<Uint8Array>({
      pull(controller) {
        if (at >= bytes.length) return controller.close();
        const start = at;
        at += nextSize();
        controller.enqueue(bytes.subarray(start, at));
      },
    });
    return { status, statusText: "", headers: NO_HEADERS, body: chunks };
  };
}

// Node's own `Headers` loads WebAssembly, which a bench under --jitless has not.
const NO_HEADERS = new Map() as unknown as Headers;

export function streamFrom(api: WireApiId, fetch: HttpFetch): AssistantMessageEventStream {
  return WIRE_APIS[api](fetch).stream(modelOf(api), { messages: [HELLO] }, { apiKey: "key" });
}

/** The reply that these events of a provider fold to. */
export function foldRecords(
  api: WireApiId,
  records: readonly unknown[],
): Promise<AssistantMessage> {
  return streamFrom(api, fetchOf(sseText(records))).result();
}

export async function eventsOf(
  stream: AssistantMessageEventStream,
): Promise<AssistantMessageEvent[]> {
  const events: AssistantMessageEvent[] = [];
  for await (const event of stream) events.push(event);
  return events;
}

export function summaryOf({ content }: AssistantMessage) {
  return {
    text: content.map((block) => (block.type === "text" ? block.text : "")).join(""),
    thinking: content.map((block) => (block.type === "thinking" ? block.thinking : "")).join(""),
    toolCalls: content
      .filter((block) => block.type === "toolCall")
      .map(({ id, name, arguments: given }) => ({ id, name, arguments: given })),
  };
}
