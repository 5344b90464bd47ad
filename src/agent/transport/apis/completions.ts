import { argumentText, toolArguments } from "@/agent/transport/http/call-arguments";
import { failIfModerated } from "@/agent/transport/http/errors";
import {
  type JsonRecord,
  list,
  num,
  parsedJson,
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
import type { ConversationMessage, UserMessage } from "@/agent/transport/messages/message";
import type { ModelIdentity } from "@/agent/transport/messages/model";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import { isRecord } from "@/domain/core/is-record";
import type { HttpFetch } from "@/platform/platform";
import {
  completionsReasoningHistory,
  consumeCompletionsReasoning,
  THINKING_KEY,
} from "./completions-reasoning";
import { dataUrl, endpoint, messageText, toolParameters } from "./conversion";

/** OpenAI's Chat Completions, which most providers speak. */
export function openAICompletionsMobileApi(fetch: HttpFetch, timeouts?: RequestTimeouts): ModelApi {
  return mobileApi({ request, Consumer: CompletionsConsumer }, fetch, timeouts);
}

const request: ProviderAdapter["request"] = (
  model,
  context,
  { apiKey, temperature, maxTokens },
) => ({
  url: endpoint(model.baseUrl.replace(/\/chat\/completions\/?$/, ""), "/chat/completions"),
  headers: { authorization: `Bearer ${apiKey}` },
  payload: {
    model: model.id,
    messages: completionsMessages(context, model),
    stream: true,
    stream_options: { include_usage: true },
    ...(temperature !== undefined && { temperature }),
    ...(maxTokens !== undefined && { max_tokens: maxTokens }),
    ...(context.tools.length > 0 && {
      tools: context.tools.map(({ name, description, parameters }) => ({
        type: "function",
        function: { name, description, parameters: toolParameters(parameters) },
      })),
    }),
  },
});

function completionsMessages(context: RequestContext, model: ModelIdentity): JsonRecord[] {
  const { systemPrompt, messages } = context;
  const entries = messages.map((message) => entryOf(message, model));
  return systemPrompt ? [{ role: "system", content: systemPrompt }, ...entries] : entries;
}

function entryOf(message: ConversationMessage, model: ModelIdentity): JsonRecord {
  if (message.role === "user") return { role: "user", content: userContent(message) };
  if (message.role === "toolResult") {
    return { role: "tool", tool_call_id: message.toolCallId, content: messageText(message) };
  }
  const calls = message.content.filter((block) => block.type === "toolCall");
  return {
    role: "assistant",
    content: messageText(message) || null,
    ...completionsReasoningHistory(message, model),
    ...(calls.length > 0 && {
      tool_calls: calls.map((call) => ({
        id: call.id,
        type: "function",
        function: { name: call.name, arguments: requestJson(call.arguments) },
      })),
    }),
  };
}

function userContent({ content }: UserMessage): string | JsonRecord[] {
  if (typeof content === "string") return content;
  return content.map((block) =>
    block.type === "text"
      ? { type: "text", text: block.text }
      : { type: "image_url", image_url: { url: dataUrl(block) } },
  );
}

const TEXT_KEY = "text";
/** "eos" is Together's word for "stop"; the two after it are Hugging Face's. */
const FINISH_REASONS = [
  "stop",
  "eos",
  "eos_token",
  "stop_sequence",
  "length",
  "tool_calls",
  "function_call",
];

/** Folds Chat Completions chunks into one text, one thinking block and the tool calls. */
class CompletionsConsumer implements EventConsumer {
  private readonly toolCalls: CompletionsToolCalls;
  private readonly reasoningDetails: JsonRecord[] = [];
  /** Whether the latest chunk has counted the reply's tokens. */
  private isCounted = false;

  constructor(private readonly state: MobileStreamState) {
    this.toolCalls = new CompletionsToolCalls(state);
  }

  consume(chunk: JsonRecord): void {
    const { state } = this;
    state.output.responseId ||= str(chunk.id);
    const choice = record(list(chunk.choices)[0]);
    // Groq and Moonshot put the usage into places of their own.
    const usage = chunk.usage ?? choice.usage ?? (chunk.x_groq && record(chunk.x_groq).usage);
    this.isCounted = isRecord(usage) && num(usage.completion_tokens) > 0;
    if (usage && isRecord(usage)) this.takeUsage(usage);
    const delta = record(choice.delta);
    // The reasoning first: some servers send its end and the answer's beginning in one chunk.
    consumeCompletionsReasoning(delta, state, this.reasoningDetails);
    if (delta.content) this.takeContent(delta.content);
    if (delta.tool_calls) {
      for (const fragment of list(delta.tool_calls)) this.toolCalls.consume(record(fragment));
    }
    if (choice.finish_reason) this.takeFinishReason(str(choice.finish_reason));
  }

  /** Some servers give no finish reason. A reply that ends with its count is whole all the same. */
  done(): void {
    if (this.isCounted && this.state.hasContent) this.state.terminal = true;
  }

  private takeUsage(usage: JsonRecord): void {
    const cached = record(usage.prompt_tokens_details).cached_tokens;
    this.state.reportUsage(
      num(usage.prompt_tokens),
      num(cached ?? usage.prompt_cache_hit_tokens ?? usage.cached_tokens),
      num(usage.completion_tokens),
      num(usage.total_tokens),
    );
  }

  /** Mistral sends a list of parts, and its thinking as a part that holds such a list again. */
  private takeContent(content: unknown, isThinking = false): void {
    if (typeof content === "string") {
      if (content === "") return;
      const block = this.state.text(isThinking ? THINKING_KEY : TEXT_KEY, content, isThinking);
      if (block.type === "thinking") block.fromText = true;
      return;
    }
    for (const part of list(content).map(record)) {
      if (part.type === "text") this.takeContent(part.text, isThinking);
      else if (part.type === "thinking") this.takeContent(part.thinking, true);
    }
  }

  private takeFinishReason(reason: string): void {
    failIfModerated(reason);
    if (!FINISH_REASONS.includes(reason)) {
      throw new Error("Unsupported completion terminal protocol");
    }
    this.state.terminal = true;
    this.state.output.rawStopReason = reason;
    if (reason === "length") this.state.output.stopReason = "length";
  }
}

interface Call {
  readonly key: string;
  readonly index: number;
  /** As the provider sent them; empty as long as it has not. */
  id: string;
  name: string;
}

/**
 * Sorts the fragments of tool calls into their calls. `index` should tell, but some providers leave
 * it out or always send 0, and some send no id.
 */
class CompletionsToolCalls {
  private readonly calls: Call[] = [];
  private readonly latestByIndex = new Map<number, Call>();

  constructor(private readonly state: MobileStreamState) {}

  consume(fragment: JsonRecord): void {
    const invocation = record(fragment.function);
    const index = num(fragment.index);
    const id = str(fragment.id);
    const name = str(invocation.name);
    const text = argumentText(toolArguments(invocation.arguments));
    const call = this.continuedCall(index, id, name, text) ?? this.open(index, id, name);
    this.latestByIndex.set(index, call);
    call.id = id || call.id;
    call.name = name || call.name;
    this.state.tool(call.key, id, name, text);
  }

  private continuedCall(index: number, id: string, name: string, text: string): Call | undefined {
    const latest = this.latestByIndex.get(index);
    if (!latest || (id !== "" && id === latest.id)) return latest;
    const named = id !== "" && this.calls.find((call) => call.index === index && call.id === id);
    if (named) return named;
    if (name === "" || latest.name === "") return latest;
    if (id !== "") return undefined;
    // A name may be repeated in every fragment, but nothing follows complete arguments.
    const mayBeNew = name !== latest.name || text.startsWith("{");
    return mayBeNew && isRecord(parsedJson(this.state.received(latest.key))) ? undefined : latest;
  }

  private open(index: number, id: string, name: string): Call {
    const position = this.calls.length;
    const call = { key: `tool:${position}`, index, id, name };
    this.calls.push(call);
    this.state.tool(call.key, id || `call_${this.state.output.timestamp}_${position}`, name);
    return call;
  }
}
