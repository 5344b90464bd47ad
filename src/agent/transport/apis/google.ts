/*
 * Connects the app to Google's streaming API in both directions. On the way out, request builds
 * the address, headers and payload from the model and the conversation. On the way back,
 * GoogleConsumer folds the streamed chunks into the shared stream state. Signatures tie the two
 * together: the consumer stores them on the blocks, and a later request sends them back with the
 * same parts.
 */
import { argumentRecord } from "@/agent/transport/http/call-arguments";
import { MobileProviderError } from "@/agent/transport/http/errors";
import { MALFORMED_CALL, MODERATED } from "@/agent/transport/http/failure-texts";
import { type JsonRecord, list, num, record, str } from "@/agent/transport/http/json-values";
import {
  type EventConsumer,
  mobileApi,
  type ProviderAdapter,
  type RequestContext,
} from "@/agent/transport/http/mobile-api";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";
import type { AssistantContent, ConversationMessage } from "@/agent/transport/messages/message";
import type { Model } from "@/agent/transport/messages/model";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { alternating, endpoint, messageText, toolParameters } from "./conversion";

export function googleGenerativeAIMobileApi(
  fetch: HttpFetch,
  timeouts?: RequestTimeouts,
): ModelApi {
  // Supplies just the two parts that are specific to Google; sending and timeouts are left to
  // mobileApi.
  return mobileApi({ request, Consumer: GoogleConsumer }, fetch, timeouts);
}

const request: ProviderAdapter["request"] = (
  model,
  context,
  { apiKey = "", temperature, maxTokens },
) => {
  const { systemPrompt, tools } = context;
  // A tool whose schema isn't of type "object" makes toolParameters throw, so the request fails
  // while it is being built.
  const functionDeclarations = tools.map(({ name, description, parameters }) => ({
    name,
    description,
    parametersJsonSchema: toolParameters(parameters),
  }));
  // Optional settings are compared with undefined and not tested for truth, so a temperature of 0
  // is still sent. An empty system prompt or tool list leaves out its key altogether.
  return {
    url: streamUrl(model),
    headers: { "x-goog-api-key": apiKey },
    payload: {
      contents: googleContents(context),
      ...(systemPrompt !== "" && { systemInstruction: { parts: [{ text: systemPrompt }] } }),
      generationConfig: {
        ...(temperature !== undefined && { temperature }),
        ...(maxTokens !== undefined && { maxOutputTokens: maxTokens }),
      },
      ...(tools.length > 0 && { tools: [{ functionDeclarations }] }),
    },
  };
};

function streamUrl({ baseUrl, id }: Model): string {
  // The id may come with or without its prefix: "models/x" and "x" both lead to
  // /models/x:streamGenerateContent. Encoding keeps a slash inside the name from adding a path
  // segment.
  const name = encodeURIComponent(id.replace(/^models\//, ""));
  // The query is added after endpoint has run, because endpoint drops any query of the base
  // address. alt=sse asks for the reply as server-sent events.
  return `${endpoint(baseUrl, `/models/${name}:streamGenerateContent`)}?alt=sse`;
}

/**
 * Tool results count as the user's side, so what alternates here is the model and everything else.
 */
function googleContents({ messages }: RequestContext): JsonRecord[] {
  return alternating(messages, partsOf).map(({ byModel, parts }) => ({
    role: byModel ? "model" : "user",
    parts,
  }));
}

/**
 * May return an empty list, for example for an empty user text; alternating then skips the
 * message.
 */
function partsOf(message: ConversationMessage): JsonRecord[] {
  if (message.role === "assistant") {
    return message.content.flatMap((block) => replayedParts(block, message.api));
  }
  if (message.role === "toolResult") {
    // The output holds the text blocks of the result. The id and name beside it let the model
    // match the response to its call.
    const response = { output: messageText(message), ...(message.isError && { error: true }) };
    return [{ functionResponse: { id: message.toolCallId, name: message.toolName, response } }];
  }
  if (typeof message.content === "string") return textParts(message.content);
  return message.content.flatMap((block) =>
    block.type === "text"
      ? textParts(block.text)
      : { inlineData: { mimeType: block.mimeType, data: block.data } },
  );
}

/**
 * The api is the one that produced the message, which may differ from the one now called.
 */
function replayedParts(block: AssistantContent, api: string): JsonRecord[] {
  const isOwn = api === "google-generative-ai";
  if (block.type === "toolCall") {
    const functionCall = { id: block.id, name: block.name, args: block.arguments };
    return [signed({ functionCall }, block.thoughtSignature)];
  }
  // For a foreign message the signature is blank, so its text is sent unsigned, and an empty text
  // disappears.
  if (block.type === "text") return textParts(block.text, isOwn ? block.textSignature : "");
  // Thoughts are replayed with their signature or not at all.
  if (!isOwn || !block.thinkingSignature) return [];
  return [signed({ text: block.thinking, thought: true }, block.thinkingSignature)];
}

/** The API refuses an empty part, unless it carries a signature. */
function textParts(text: string, thoughtSignature?: string): JsonRecord[] {
  return text || thoughtSignature ? [signed({ text }, thoughtSignature)] : [];
}

/**
 * The part passed in isn't changed; a signed one is a new object.
 */
function signed(part: JsonRecord, thoughtSignature: string | undefined): JsonRecord {
  return thoughtSignature ? { ...part, thoughtSignature } : part;
}

const SAFETY_REASONS = [
  "SAFETY",
  "RECITATION",
  "BLOCKLIST",
  "PROHIBITED_CONTENT",
  "SPII",
  "IMAGE_SAFETY",
];

/** Passing faults of the model, which does better when it is asked again. */
const MALFORMED_CALL_REASONS = ["MALFORMED_FUNCTION_CALL", "UNEXPECTED_TOOL_CALL"];

/** Each streamed part becomes a block of its own, since a signature belongs to exactly its part. */
class GoogleConsumer implements EventConsumer {
  constructor(private readonly state: MobileStreamState) {}

  consume(chunk: JsonRecord): void {
    if (record(chunk.promptFeedback).blockReason) throw new MobileProviderError(MODERATED);
    // Further candidates are ignored. A chunk without any, such as one with usage alone, yields no
    // parts and no finish reason.
    const candidate = record(list(chunk.candidates)[0]);
    for (const part of list(record(candidate.content).parts)) this.takePart(record(part));
    if (chunk.usageMetadata) this.takeUsage(record(chunk.usageMetadata));
    if (candidate.finishReason) this.takeFinishReason(str(candidate.finishReason));
  }

  /**
   * A part arrives whole, so its block is opened, filled and closed within this one call, unlike
   * in APIs that stream a block in deltas.
   */
  private takePart(part: JsonRecord): void {
    const { state } = this;
    const position = state.output.content.length;
    const key = `part:${position}`;
    const signature = str(part.thoughtSignature);
    if (part.functionCall) {
      const { id, name, args } = record(part.functionCall);
      // The position keeps made-up ids apart within a reply, and the timestamp is there to tell
      // replies apart. Tool results refer to their call by this id.
      const callId = str(id) || `google_${state.output.timestamp}_${position}`;
      const call = state.tool(key, callId, str(name));
      call.arguments = argumentRecord(args ?? {});
      if (signature) call.thoughtSignature = signature;
    } else if (typeof part.text === "string" || signature) {
      // The thought flag must be exactly true; otherwise the part counts as visible text. The
      // block type then decides which field takes the signature.
      const block = state.text(key, str(part.text), part.thought === true);
      if (signature && block.type === "thinking") block.thinkingSignature = signature;
      if (signature && block.type === "text") block.textSignature = signature;
    }
    state.close(key);
  }

  private takeUsage(usage: JsonRecord): void {
    // Thinking tokens are added to the output: 2 for the answer and 3 for thoughts are reported as
    // 5.
    this.state.reportUsage(
      num(usage.promptTokenCount),
      num(usage.cachedContentTokenCount),
      num(usage.candidatesTokenCount) + num(usage.thoughtsTokenCount),
      num(usage.totalTokenCount),
    );
  }

  private takeFinishReason(reason: string): void {
    // Moderation and malformed calls are sorted out first, as the check below would otherwise
    // report them as protocol errors.
    if (SAFETY_REASONS.includes(reason)) throw new MobileProviderError(MODERATED);
    if (MALFORMED_CALL_REASONS.includes(reason)) throw new MobileProviderError(MALFORMED_CALL);
    if (reason !== "STOP" && reason !== "MAX_TOKENS") {
      throw new Error("Google response stopped with error protocol");
    }
    // Reached for "STOP" and "MAX_TOKENS" alone, so a reply that failed above isn't marked as
    // ended here.
    this.state.terminal = true;
    if (reason === "MAX_TOKENS") this.state.output.stopReason = "length";
  }
}
