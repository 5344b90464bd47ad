/*
 * Turns the events of a Responses stream into text, thinking and tool calls in a shared
 * `MobileStreamState`. Each event gets a key from the output index of its item and is offered to
 * the reasoning folder, the text folder and the tool call handler, which pick the types they know.
 * The event that ends the response goes through `takeFinalResponse` instead, which fills in
 * whatever the deltas left out, sets the usage and marks the state as terminal. The keys made
 * there must equal those of the stream, or an item would appear twice.
 */
import { failIfModerated } from "@/agent/transport/http/errors";
import { type JsonRecord, list, num, record, str } from "@/agent/transport/http/json-values";
import type { EventConsumer } from "@/agent/transport/http/provider-adapter";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";
import { toolArguments } from "@/agent/transport/http/tool-arguments";
import { ResponsesReasoning } from "./responses-reasoning";
import { ResponsesText } from "./responses-text";

/**
 * Folds the events of Responses. They report the same output several times: as deltas, as snapshots
 * of parts and of items, and in the final response. A snapshot may only repeat or extend.
 */
export class ResponsesConsumer implements EventConsumer {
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
    // Events that name no item at all share index 0.
    if (id === "") return 0;
    // The size is read before the id is added, so the ids "a", "b", "a" give 0, 1, 0.
    const index = this.indexById.get(id) ?? this.indexById.size;
    this.indexById.set(id, index);
    return index;
  }

  private consumeToolCall(event: JsonRecord, key: string): void {
    const { state } = this;
    switch (event.type) {
      case "response.function_call_arguments.delta":
        // A delta has neither call id nor name; those come with the item itself.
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

  /**
   * One call can pass here twice, at its own "done" event and again in the final response. The
   * second time the snapshot repeats what is known.
   */
  private completeToolCall(key: string, item: JsonRecord): void {
    if (item.type !== "function_call") return;
    this.state.toolSnapshot(key, str(item.call_id), str(item.name), toolArguments(item.arguments));
    this.state.close(key);
  }

  private takeFinalResponse(event: JsonRecord): void {
    const { state } = this;
    const response = record(event.response);
    // Items numbered by id keep that number. When the server sent `output_index`, the map is empty
    // and the place in the output is the index.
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
      // Moderation is checked first so that it gets its own error and not the general one below.
      failIfModerated(reason);
      if (reason !== "max_output_tokens") throw new Error("Response failed protocol");
      state.output.stopReason = "length";
    }
    // Calls are completed after the check of the reason, so a response that fails there does not
    // close any of them.
    for (const { item, key } of items) this.completeToolCall(key, item);
    state.output.responseId = str(response.id);
    const usage = record(response.usage);
    state.reportUsage(
      num(usage.input_tokens),
      num(record(usage.input_tokens_details).cached_tokens),
      num(usage.output_tokens),
      num(usage.total_tokens),
    );
    // A response that claims to be complete may not hold an unfinished item; a cut one may.
    // Throwing here leaves `terminal` unset.
    if (!isCut && items.some(({ item }) => item.status === "in_progress")) {
      throw new Error("Incomplete response protocol");
    }
    state.terminal = true;
  }
}
