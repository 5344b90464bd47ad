import { toolArguments } from "@/agent/transport/http/call-arguments";
import { failIfModerated } from "@/agent/transport/http/errors";
import {
  type JsonRecord,
  list,
  num,
  record,
  requestJson,
  str,
} from "@/agent/transport/http/json-values";
import {
  type EventConsumer,
  mobileApi,
  type ProviderAdapter,
  type RequestContext,
} from "@/agent/transport/http/mobile-api";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";
import type { AssistantContent, UserMessage } from "@/agent/transport/messages/message";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { dataUrl, endpoint, messageText, toolParameters } from "./conversion";
import { ResponsesReasoning } from "./responses-reasoning";

/**
 * OpenAI's Responses. Nothing is stored there: the reasoning travels with the conversation. Models
 * that don't reason refuse to be asked for it.
 */
export function openAIResponsesMobileApi(fetch: HttpFetch, timeouts?: RequestTimeouts): ModelApi {
  return mobileApi({ request, Consumer: ResponsesConsumer }, fetch, timeouts);
}

const request: ProviderAdapter["request"] = (
  model,
  context,
  { apiKey, temperature, maxTokens },
) => ({
  url: endpoint(model.baseUrl.replace(/\/responses\/?$/, ""), "/responses"),
  headers: { authorization: `Bearer ${apiKey}` },
  payload: {
    model: model.id,
    input: responsesInput(context),
    stream: true,
    store: false,
    ...(model.reasoning && { include: ["reasoning.encrypted_content"] }),
    ...(context.systemPrompt !== "" && { instructions: context.systemPrompt }),
    ...(temperature !== undefined && { temperature }),
    ...(maxTokens !== undefined && { max_output_tokens: maxTokens }),
    ...(context.tools.length > 0 && {
      tools: context.tools.map(({ name, description, parameters }) => ({
        type: "function",
        name,
        description,
        parameters: toolParameters(parameters),
        strict: false,
      })),
    }),
  },
});

function responsesInput({ messages }: RequestContext): JsonRecord[] {
  return messages.flatMap((message): JsonRecord[] => {
    if (message.role === "user") return [{ role: "user", content: userContent(message) }];
    if (message.role === "assistant") {
      return message.content.flatMap((block) => replayedItems(block, message.api));
    }
    const output = messageText(message);
    return [{ type: "function_call_output", call_id: message.toolCallId, output }];
  });
}

function userContent({ content }: UserMessage): string | JsonRecord[] {
  if (typeof content === "string") return content;
  return content.map((block) =>
    block.type === "text"
      ? { type: "input_text", text: block.text }
      : { type: "input_image", image_url: dataUrl(block), detail: "auto" },
  );
}

function replayedItems(block: AssistantContent, api: string): JsonRecord[] {
  if (block.type === "text") return block.text ? [{ role: "assistant", content: block.text }] : [];
  if (block.type === "toolCall") {
    const { id, name } = block;
    return [{ type: "function_call", call_id: id, name, arguments: requestJson(block.arguments) }];
  }
  if (api !== "openai-responses" || !block.thinkingSignature) return [];
  const item = record(JSON.parse(block.thinkingSignature));
  return item.type === "reasoning" ? [item] : [];
}

/**
 * Folds the events of Responses. They report the same output several times: as deltas, as snapshots
 * of parts and of items, and in the final response. A snapshot may only repeat or extend.
 */
class ResponsesConsumer implements EventConsumer {
  private readonly reasoning: ResponsesReasoning;
  private readonly text: ResponsesText;
  /** For servers that send no `output_index` (llama.cpp): items are numbered as they appear. */
  private readonly indexById = new Map<string, number>();

  constructor(private readonly state: MobileStreamState) {
    this.reasoning = new ResponsesReasoning(state);
    this.text = new ResponsesText(state);
  }

  consume(event: JsonRecord): void {
    if (event.type === "response.completed" || event.type === "response.incomplete") {
      this.takeFinalResponse(event);
      return;
    }
    const key = `item:${this.outputIndex(event)}`;
    this.reasoning.consume(event, key);
    this.text.consume(event, key);
    this.consumeToolCall(event, key);
  }

  private outputIndex(event: JsonRecord): number {
    if (typeof event.output_index === "number") return event.output_index;
    const id = str(event.item_id ?? record(event.item).id);
    if (id === "") return 0;
    const index = this.indexById.get(id) ?? this.indexById.size;
    this.indexById.set(id, index);
    return index;
  }

  private consumeToolCall(event: JsonRecord, key: string): void {
    const { state } = this;
    switch (event.type) {
      case "response.function_call_arguments.delta":
        state.tool(key, "", "", str(event.delta));
        break;
      case "response.function_call_arguments.done":
        state.toolSnapshot(key, "", "", toolArguments(event.arguments));
        break;
      case "response.output_item.added": {
        const item = record(event.item);
        if (item.type !== "function_call") break;
        state.tool(key, str(item.call_id), str(item.name), toolArguments(item.arguments));
        break;
      }
      case "response.output_item.done":
        this.completeToolCall(key, record(event.item));
        break;
    }
  }

  private completeToolCall(key: string, item: JsonRecord): void {
    if (item.type !== "function_call") return;
    this.state.toolSnapshot(key, str(item.call_id), str(item.name), toolArguments(item.arguments));
    this.state.close(key);
  }

  private takeFinalResponse(event: JsonRecord): void {
    const { state } = this;
    const response = record(event.response);
    const items = list(response.output)
      .map(record)
      .map((item, at) => ({ item, key: `item:${this.indexById.get(str(item.id)) ?? at}` }));
    for (const { item, key } of items) {
      this.reasoning.takeItem(key, item);
      this.text.takeItem(key, item);
    }
    this.reasoning.showAllParts();

    const isCut = event.type === "response.incomplete";
    if (isCut) {
      const { reason } = record(response.incomplete_details);
      failIfModerated(reason);
      if (reason !== "max_output_tokens") throw new Error("Response failed protocol");
      state.output.stopReason = "length";
    }
    for (const { item, key } of items) this.completeToolCall(key, item);
    state.output.responseId = str(response.id);
    const usage = record(response.usage);
    state.reportUsage(
      num(usage.input_tokens),
      num(record(usage.input_tokens_details).cached_tokens),
      num(usage.output_tokens),
      num(usage.total_tokens),
    );
    if (!isCut && items.some(({ item }) => item.status === "in_progress")) {
      throw new Error("Incomplete response protocol");
    }
    state.terminal = true;
  }
}

/** Folds the parts of Responses' message items into text blocks; a refusal is a text too. */
class ResponsesText {
  constructor(private readonly state: MobileStreamState) {}

  consume(event: JsonRecord, itemKey: string): void {
    switch (event.type) {
      case "response.output_text.delta":
      case "response.refusal.delta": {
        const delta = str(event.delta);
        if (delta !== "") this.state.text(partKey(itemKey, event.content_index), delta);
        break;
      }
      case "response.output_text.done":
        this.snapshot(partKey(itemKey, event.content_index), str(event.text));
        break;
      case "response.refusal.done":
        this.snapshot(partKey(itemKey, event.content_index), str(event.refusal));
        break;
      case "response.content_part.added":
      case "response.content_part.done":
        this.takePart(partKey(itemKey, event.content_index), record(event.part));
        break;
      case "response.output_item.added":
      case "response.output_item.done":
        this.takeItem(itemKey, record(event.item));
        break;
    }
  }

  takeItem(itemKey: string, item: JsonRecord): void {
    if (item.type !== "message" || item.role !== "assistant") return;
    list(item.content).forEach((part, index) => {
      this.takePart(partKey(itemKey, index), record(part));
    });
  }

  private takePart(key: string, part: JsonRecord): void {
    if (part.type === "output_text") this.snapshot(key, str(part.text));
    else if (part.type === "refusal") this.snapshot(key, str(part.refusal));
  }

  private snapshot(key: string, text: string): void {
    const present = this.state.received(key);
    if (present.startsWith(text)) return;
    if (!text.startsWith(present)) throw new Error("Conflicting response text protocol");
    this.state.text(key, text.slice(present.length));
  }
}

function partKey(itemKey: string, contentIndex: unknown): string {
  return `${itemKey}:text:${num(contentIndex)}`;
}
