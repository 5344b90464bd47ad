/*
 * Turns the chunks of a streamed Google reply into blocks, token counts and an end state, all
 * written to a MobileStreamState that the caller passes in. A chunk is read in a fixed order: a
 * blocked prompt first, then its parts, its usage and last its finish reason. Failures are thrown,
 * not stored: moderation and malformed calls as MobileProviderError, unknown finish reasons as a
 * plain Error.
 */
import { argumentRecord } from "@/agent/transport/http/call-arguments";
import { MobileProviderError } from "@/agent/transport/http/errors";
import { MALFORMED_CALL, MODERATED } from "@/agent/transport/http/failure-texts";
import { type JsonRecord, list, num, record, str } from "@/agent/transport/http/json-values";
import type { EventConsumer } from "@/agent/transport/http/provider-adapter";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";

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
export class GoogleConsumer implements EventConsumer {
  constructor(private readonly state: MobileStreamState) {}

  consume(chunk: JsonRecord): void {
    // A blocked prompt has no candidate to read, so without this check the refusal would go
    // unnoticed here.
    if (record(chunk.promptFeedback).blockReason) throw new MobileProviderError(MODERATED);
    const candidate = record(list(chunk.candidates)[0]);
    for (const part of list(record(candidate.content).parts)) this.takePart(record(part));
    if (chunk.usageMetadata) this.takeUsage(record(chunk.usageMetadata));
    // Comes last because it may throw, and by then the parts and usage of the same chunk are
    // recorded.
    if (candidate.finishReason) this.takeFinishReason(str(candidate.finishReason));
  }

  private takePart(part: JsonRecord): void {
    const { state } = this;
    // The number of blocks so far serves as the position, so the key changes with each block that
    // is added.
    const position = state.output.content.length;
    const key = `part:${position}`;
    const signature = str(part.thoughtSignature);
    if (part.functionCall) {
      const { id, name, args } = record(part.functionCall);
      // Google may leave out the id. With a timestamp of 1700 and two blocks before it, the call
      // becomes google_1700_2.
      const callId = str(id) || `google_${state.output.timestamp}_${position}`;
      const call = state.tool(key, callId, str(name));
      call.arguments = argumentRecord(args ?? {});
      if (signature) call.thoughtSignature = signature;
    } else if (typeof part.text === "string" || signature) {
      // A part with a signature but no text still gets an empty block, or the signature would have
      // nowhere to go.
      const block = state.text(key, str(part.text), part.thought === true);
      if (signature && block.type === "thinking") block.thinkingSignature = signature;
      if (signature && block.type === "text") block.textSignature = signature;
    }
    state.close(key);
  }

  private takeUsage(usage: JsonRecord): void {
    this.state.reportUsage(
      num(usage.promptTokenCount),
      num(usage.cachedContentTokenCount),
      num(usage.candidatesTokenCount) + num(usage.thoughtsTokenCount),
      num(usage.totalTokenCount),
    );
  }

  private takeFinishReason(reason: string): void {
    if (SAFETY_REASONS.includes(reason)) throw new MobileProviderError(MODERATED);
    if (MALFORMED_CALL_REASONS.includes(reason)) throw new MobileProviderError(MALFORMED_CALL);
    if (reason !== "STOP" && reason !== "MAX_TOKENS") {
      throw new Error("Google response stopped with error protocol");
    }
    this.state.terminal = true;
    // "STOP" leaves the stop reason as it is, even if the reply contains calls.
    if (reason === "MAX_TOKENS") this.state.output.stopReason = "length";
  }
}
