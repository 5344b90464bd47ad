import { argumentRecord } from "@/agent/transport/http/call-arguments";
import { failIfModerated } from "@/agent/transport/http/errors";
import { type JsonRecord, num, record, str } from "@/agent/transport/http/json-values";
import {
  type EventConsumer,
  mobileApi,
  type ProviderAdapter,
  type RequestContext,
} from "@/agent/transport/http/mobile-api";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";
import type { AssistantContent, ConversationMessage } from "@/agent/transport/messages/message";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { alternating, endpoint, messageText, toolParameters } from "./conversion";

export function anthropicMessagesMobileApi(fetch: HttpFetch, timeouts?: RequestTimeouts): ModelApi {
  return mobileApi({ request, Consumer: AnthropicConsumer }, fetch, timeouts);
}

const request: ProviderAdapter["request"] = (
  model,
  context,
  { apiKey = "", temperature, maxTokens },
) => ({
  url: messagesUrl(model.baseUrl),
  headers: {
    "x-api-key": apiKey,
    "anthropic-version": "2023-06-01",
    ...(model.provider === "kimi-coding" && { authorization: `Bearer ${apiKey}` }),
  },
  payload: {
    model: model.id,
    messages: anthropicMessages(context),
    stream: true,
    max_tokens: maxTokens ?? model.maxTokens,
    ...(context.systemPrompt !== "" && { system: context.systemPrompt }),
    ...(temperature !== undefined && { temperature }),
    ...(context.tools.length > 0 && {
      tools: context.tools.map(({ name, description, parameters }) => ({
        name,
        description,
        input_schema: toolParameters(parameters),
      })),
    }),
  },
});

/** Providers publish their address with the version or without it. */
function messagesUrl(baseUrl: string): string {
  const base = baseUrl.replace(/\/messages\/?$/, "");
  const hasVersion = /\/v\d+\/*$/.test(new URL(base).pathname);
  return endpoint(base, hasVersion ? "/messages" : "/v1/messages");
}

function anthropicMessages({ messages }: RequestContext): JsonRecord[] {
  return alternating(messages, blocksOf).map(({ byModel, parts }) => ({
    role: byModel ? "assistant" : "user",
    content: parts,
  }));
}

function blocksOf(message: ConversationMessage): JsonRecord[] {
  if (message.role === "assistant") {
    return message.content.flatMap((block) => replayedBlocks(block, message.api));
  }
  if (message.role === "toolResult") {
    const { toolCallId, isError } = message;
    const content = messageText(message);
    return [{ type: "tool_result", tool_use_id: toolCallId, content, is_error: isError }];
  }
  if (typeof message.content === "string") return [{ type: "text", text: message.content }];
  return message.content.flatMap((block) =>
    block.type === "text"
      ? textBlocks(block.text)
      : { type: "image", source: { type: "base64", media_type: block.mimeType, data: block.data } },
  );
}

function replayedBlocks(block: AssistantContent, api: string): JsonRecord[] {
  if (block.type === "text") return textBlocks(block.text);
  if (block.type === "toolCall") {
    return [{ type: "tool_use", id: block.id, name: block.name, input: block.arguments }];
  }
  const signature = block.thinkingSignature;
  if (api !== "anthropic-messages" || !signature) return [];
  if (block.redacted) return [{ type: "redacted_thinking", data: signature }];
  return [{ type: "thinking", thinking: block.thinking, signature }];
}

/** The API refuses a blank text block, though a model may write one before a tool call. */
function textBlocks(text: string): JsonRecord[] {
  return /\S/.test(text) ? [{ type: "text", text }] : [];
}

/** The second: newer models write until their window is full, where older ones refused to begin. */
const CUT_REASONS = ["max_tokens", "model_context_window_exceeded"];
const STOP_REASONS = ["end_turn", "stop_sequence", "tool_use", ...CUT_REASONS];

class AnthropicConsumer implements EventConsumer {
  constructor(private readonly state: MobileStreamState) {}

  consume(event: JsonRecord): void {
    const { state } = this;
    const key = `block:${num(event.index)}`;
    switch (event.type) {
      case "content_block_delta":
        this.extendBlock(key, record(event.delta));
        break;
      case "content_block_start":
        this.startBlock(key, record(event.content_block));
        break;
      case "content_block_stop":
        state.close(key);
        break;
      case "message_start": {
        const message = record(event.message);
        state.output.responseId = str(message.id);
        this.takeUsage(record(message.usage));
        break;
      }
      case "message_delta":
        this.takeUsage(record(event.usage));
        this.takeStopReason(str(record(event.delta).stop_reason));
        break;
      case "message_stop": {
        // Some servers give an empty reason. With no "message_delta" at all, the reply may be cut.
        const { rawStopReason } = state.output;
        if (rawStopReason === undefined || (rawStopReason === "" && !state.hasContent)) {
          throw new Error("Missing message stop reason protocol");
        }
        state.terminal = true;
        break;
      }
    }
  }

  private startBlock(key: string, start: JsonRecord): void {
    const { state } = this;
    if (start.type === "text") state.text(key, str(start.text));
    else if (start.type === "tool_use") {
      state.tool(key, str(start.id), str(start.name)).arguments = argumentRecord(start.input ?? {});
    } else if (start.type === "thinking" || start.type === "redacted_thinking") {
      const block = state.text(key, "", true);
      if (block.type !== "thinking") return;
      block.redacted = start.type === "redacted_thinking";
      block.thinkingSignature = str(start.signature) || str(start.data);
      state.text(key, str(start.thinking), true);
    }
  }

  private extendBlock(key: string, delta: JsonRecord): void {
    const { state } = this;
    if (delta.type === "text_delta") state.text(key, str(delta.text));
    else if (delta.type === "input_json_delta") state.tool(key, "", "", str(delta.partial_json));
    else if (delta.type === "thinking_delta") state.text(key, str(delta.thinking), true);
    else if (delta.type === "signature_delta") {
      const block = state.block(key);
      if (block?.type !== "thinking") return;
      block.thinkingSignature = str(block.thinkingSignature) + str(delta.signature);
    }
  }

  /** The last delta may correct the first event's counts (GLM); one without a prompt does not. */
  private takeUsage(counts: JsonRecord): void {
    const { usage } = this.state.output;
    const { input_tokens, cache_read_input_tokens, cache_creation_input_tokens } = counts;
    usage.output = num(counts.output_tokens ?? usage.output);
    if (!input_tokens && !cache_read_input_tokens && !cache_creation_input_tokens) return;
    usage.input = num(input_tokens ?? usage.input);
    usage.cacheRead = num(cache_read_input_tokens ?? usage.cacheRead);
    usage.cacheWrite = num(cache_creation_input_tokens ?? usage.cacheWrite);
  }

  private takeStopReason(reason: string): void {
    failIfModerated(reason);
    if (reason !== "" && !STOP_REASONS.includes(reason)) {
      throw new Error("Unsupported message terminal protocol");
    }
    this.state.output.rawStopReason = reason;
    if (CUT_REASONS.includes(reason)) this.state.output.stopReason = "length";
  }
}
