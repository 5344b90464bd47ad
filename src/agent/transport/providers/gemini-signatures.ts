// Behind Chat Completions, Gemini signs its tool calls in a field of its own and refuses a later
// request that doesn't bring each signature back with its call.
import { list, parsedJson, record, str } from "@/agent/transport/http/json-values";
import type { AssistantMessage, Message } from "@/agent/transport/messages/message";
import type { ModelIdentity } from "@/agent/transport/messages/model";
import type { TranscriptContext } from "@/agent/transport/messages/system-messages";
import {
  type AssistantMessageEvent,
  type AssistantMessageEventStream,
  createAssistantMessageEventStream,
} from "@/agent/transport/stream/assistant-stream";
import type { Payload, StreamFunction } from "@/agent/transport/stream/model-api";
import { mapEntries } from "./body-edits";

/** Tells these signatures from those that Google's own API stores in the same field. */
const SIGNATURE_TYPE = "gemini-openai-thought-signature";

export function withGeminiOpenAIToolSignatures(stream: StreamFunction): StreamFunction {
  return (model, context, options = {}) => {
    const signatures = new GeminiOpenAISignatures();
    const source = stream(model, context, {
      ...options,
      onRecord: (chunk) => {
        signatures.observe(chunk);
        options.onRecord?.(chunk);
      },
      onPayload: async (body) => {
        const replayed = replayGeminiOpenAISignatures(body, model, context);
        return (await options.onPayload?.(replayed, model)) ?? replayed;
      },
    });
    const signed = createAssistantMessageEventStream();
    void forwardSigned(source, signed, signatures);
    return signed;
  };
}

async function forwardSigned(
  source: AssistantMessageEventStream,
  target: AssistantMessageEventStream,
  signatures: GeminiOpenAISignatures,
): Promise<void> {
  for await (const event of source) {
    signatures.attach(messageOf(event));
    target.push(event);
  }
  const result = await source.result();
  signatures.attach(result);
  target.end(result);
}

function messageOf(event: AssistantMessageEvent): AssistantMessage {
  if (event.type === "done") return event.message;
  return event.type === "error" ? event.error : event.partial;
}

interface SignedCall {
  readonly id: string;
  readonly signature: string;
}

/** The signatures of one reply. A call's id and its signature may come in different chunks. */
class GeminiOpenAISignatures {
  private readonly indexed = new Map<number, SignedCall>();
  private readonly byId = new Map<string, string>();

  observe(chunk: unknown): void {
    const [choice] = list(record(chunk).choices);
    for (const call of list(record(record(choice).delta).tool_calls).map(record)) {
      const signature = str(record(record(call.extra_content).google).thought_signature);
      const fragment = { id: str(call.id), signature };
      const known = typeof call.index === "number" ? this.merge(call.index, fragment) : fragment;
      if (known.id && known.signature) this.byId.set(known.id, known.signature);
    }
  }

  attach(message: AssistantMessage): void {
    for (const block of message.content) {
      if (block.type !== "toolCall") continue;
      const signature = this.byId.get(block.id);
      if (signature) block.thoughtSignature = JSON.stringify({ type: SIGNATURE_TYPE, signature });
    }
  }

  private merge(index: number, fragment: SignedCall): SignedCall {
    const stored = this.indexed.get(index) ?? fragment;
    // Some gateways give every call the index 0: a new id must not inherit the last signature.
    const isNewCall = fragment.id !== "" && stored.id !== "" && fragment.id !== stored.id;
    const merged = isNewCall
      ? fragment
      : { id: fragment.id || stored.id, signature: fragment.signature || stored.signature };
    this.indexed.set(index, merged);
    return merged;
  }
}

export function replayGeminiOpenAISignatures(
  body: Payload,
  model: ModelIdentity,
  context: TranscriptContext,
): Payload {
  const signatures = signaturesByCallId(context.messages, model);
  if (!Array.isArray(body.messages) || ![...signatures.values()].flat().some(Boolean)) return body;

  const signCall = (call: Payload): Payload => {
    const signature = signatures.get(call.id)?.shift();
    if (!signature) return call;
    const extra = record(call.extra_content);
    const google = { ...record(extra.google), thought_signature: signature };
    return { ...call, extra_content: { ...extra, google } };
  };
  const replayed = { ...body };
  mapEntries(replayed, "messages", (message) => {
    const copy = { ...message };
    if (message.role === "assistant") mapEntries(copy, "tool_calls", signCall);
    return copy;
  });
  return replayed;
}

/** Ids may repeat from reply to reply, so every call takes a place: "" where it has no signature. */
function signaturesByCallId(messages: readonly Message[], model: ModelIdentity) {
  const signatures = new Map<unknown, string[]>();
  for (const message of messages) {
    if (message.role !== "assistant") continue;
    for (const block of message.content) {
      if (block.type !== "toolCall") continue;
      const queue = signatures.get(block.id) ?? [];
      queue.push(isCompleteReplyOf(model, message) ? decodeSignature(block.thoughtSignature) : "");
      signatures.set(block.id, queue);
    }
  }
  return signatures;
}

function isCompleteReplyOf(model: ModelIdentity, message: AssistantMessage): boolean {
  return (
    message.api === model.api &&
    message.provider === model.provider &&
    message.model === model.id &&
    message.stopReason !== "error" &&
    message.stopReason !== "aborted"
  );
}

function decodeSignature(stored = ""): string {
  const { type, signature } = record(parsedJson(stored));
  return type === SIGNATURE_TYPE ? str(signature) : "";
}
