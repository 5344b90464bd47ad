// The events of one long reply, with the fields that the vendors send around each delta.
import type { WireApiId } from "../tests/support/agent/wire-apis";

export type ReplyKind = "text" | "thinking" | "tool call";

const SENTENCE = "他推开门，屋里没有人。";

export function providerEvents(api: WireApiId, kind: ReplyKind, length: number): object[] {
  const prose = SENTENCE.repeat(length / SENTENCE.length + 1).slice(0, length);
  const whole = kind === "tool call" ? JSON.stringify({ content: prose }) : prose;
  return EVENTS[api](kind, whole, whole.match(/.{1,4}/g) ?? []);
}

type Events = (kind: ReplyKind, whole: string, deltas: readonly string[]) => object[];

const completions: Events = (kind, _whole, deltas) => {
  const chunk = (delta: object, finish_reason: string | null = null) => ({
    id: "chatcmpl-0123456789abcdef0123456789",
    object: "chat.completion.chunk",
    created: 1_790_000_000,
    model: "test-model",
    choices: [{ index: 0, delta, finish_reason }],
  });
  const call = (fields: object) => ({ tool_calls: [{ index: 0, ...fields }] });
  const delta = {
    text: (content: string) => ({ content }),
    thinking: (text: string) => ({ reasoning_content: text }),
    "tool call": (text: string) => call({ function: { arguments: text } }),
  }[kind];
  return [
    chunk(kind === "tool call" ? call({ id: "call_1", function: { name: "write" } }) : {}),
    ...deltas.map((text) => chunk(delta(text))),
    chunk({}, "stop"),
  ];
};

const responses: Events = (kind, whole, deltas) => {
  const [name, itemOf] = {
    text: [
      "output_text",
      (text: string) => ({
        type: "message",
        role: "assistant",
        content: [{ type: "output_text", text }],
      }),
    ] as const,
    thinking: [
      "reasoning_summary_text",
      (text: string) => ({ type: "reasoning", summary: [{ type: "summary_text", text }] }),
    ] as const,
    "tool call": [
      "function_call_arguments",
      (text: string) => ({ type: "function_call", call_id: "c", name: "write", arguments: text }),
    ] as const,
  }[kind];
  const place = { item_id: "msg_0123456789abcdef0123456789", output_index: 0, content_index: 0 };
  return [
    { type: "response.output_item.added", output_index: 0, item: itemOf("") },
    ...deltas.map((delta, sequence_number) => ({
      type: `response.${name}.delta`,
      sequence_number,
      ...place,
      delta,
    })),
    {
      type: `response.${name}.done`,
      ...place,
      [kind === "tool call" ? "arguments" : "text"]: whole,
    },
    { type: "response.output_item.done", output_index: 0, item: itemOf(whole) },
    { type: "response.completed", response: { id: "resp_1", output: [itemOf(whole)] } },
  ];
};

const anthropic: Events = (kind, _whole, deltas) => {
  const [content_block, type, field] = {
    text: [{ type: "text" }, "text_delta", "text"] as const,
    thinking: [{ type: "thinking" }, "thinking_delta", "thinking"] as const,
    "tool call": [
      { type: "tool_use", id: "c", name: "write" },
      "input_json_delta",
      "partial_json",
    ] as const,
  }[kind];
  return [
    { type: "content_block_start", index: 0, content_block },
    ...deltas.map((text) => ({
      type: "content_block_delta",
      index: 0,
      delta: { type, [field]: text },
    })),
    { type: "content_block_stop", index: 0 },
    { type: "message_delta", delta: { stop_reason: "end_turn" } },
    { type: "message_stop" },
  ];
};

/** Google sends a call whole, in one part. */
const google: Events = (kind, whole, deltas) => {
  const chunk = (parts: object[], finishReason?: string) => ({
    candidates: [{ content: { parts, role: "model" }, finishReason, index: 0 }],
    usageMetadata: { promptTokenCount: 9, candidatesTokenCount: 100, totalTokenCount: 109 },
    modelVersion: "test-model",
    responseId: "0123456789abcdef012345",
  });
  const parts =
    kind === "tool call"
      ? [{ functionCall: { name: "write", args: JSON.parse(whole) } }]
      : deltas.map((text) => ({ text, ...(kind === "thinking" && { thought: true }) }));
  return [...parts.map((part) => chunk([part])), chunk([], "STOP")];
};

const EVENTS: Readonly<Record<WireApiId, Events>> = {
  "openai-completions": completions,
  "openai-responses": responses,
  "anthropic-messages": anthropic,
  "google-generative-ai": google,
};
