import { argumentText, toolArguments } from "@/agent/transport/http/call-arguments";
import { failIfModerated } from "@/agent/transport/http/errors";
import {
  type JsonRecord,
  list,
  num,
  parsedJson,
  record,
  str,
} from "@/agent/transport/http/json-values";
import type { EventConsumer } from "@/agent/transport/http/provider-adapter";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";
import { isRecord } from "@/domain/core/is-record";
import { consumeCompletionsReasoning, THINKING_KEY } from "./completions-reasoning";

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
export class CompletionsConsumer implements EventConsumer {
  private readonly toolCalls: CompletionsToolCalls;
  private readonly reasoningDetails: JsonRecord[] = [];

  constructor(private readonly state: MobileStreamState) {
    this.toolCalls = new CompletionsToolCalls(state);
  }

  consume(chunk: JsonRecord): void {
    const { state } = this;
    state.output.responseId ||= str(chunk.id);
    const choice = record(list(chunk.choices)[0]);
    // Groq and Moonshot put the usage into places of their own.
    const usage = chunk.usage ?? choice.usage ?? (chunk.x_groq && record(chunk.x_groq).usage);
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
