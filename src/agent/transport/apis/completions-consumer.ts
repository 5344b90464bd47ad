import { failIfModerated } from "@/agent/transport/http/errors";
import { type JsonRecord, list, num, record, str } from "@/agent/transport/http/json-values";
import type { EventConsumer } from "@/agent/transport/http/provider-adapter";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";
import { isRecord } from "@/domain/core/is-record";
import { consumeCompletionsReasoning, THINKING_KEY } from "./completions-reasoning";
import { CompletionsToolCalls } from "./completions-tool-calls";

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
