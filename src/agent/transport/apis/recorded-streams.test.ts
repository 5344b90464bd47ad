/*
 * Replays recorded provider answers through the adapters and compares the events and the final
 * reply with what each recording is known to mean. Successful recordings run twice: whole but
 * split into chunks of several sizes, and cut short at many lengths. Failed ones must give one
 * error event that has the status and a known code. The expected values come from `meaningOf`, the
 * order of events is checked by `expectWellFormed`, and `endOfTerminalEvent` and `cutsOf` decide
 * where a cut may still count as complete.
 */
import { expect, test } from "vitest";
import type { AssistantMessageEvent } from "@/agent/transport/stream/assistant-stream";
import {
  type RecordedAnswer,
  recordedAnswers,
} from "../../../../tests/support/agent/provider-streams";
import {
  eventsOf,
  fetchOf,
  streamFrom,
  summaryOf,
} from "../../../../tests/support/agent/wire-apis";
import { describeWithSamples } from "../../../../tests/support/samples";
import { seededChoices } from "../../../../tests/support/works/novel-edits";

/** We never ask for a tool that the provider runs itself. */
const WITH_HOSTED_TOOL = "anthropic/server-tool-block-then-tool-call.sse";
/** By a part of the file's name; the others are told by their status. */
const CODES = [
  ["credit-too-low", "insufficient_quota"],
  ["unknown-model", "model_not_found"],
  ["context-exceeded", "context_length_exceeded"],
] as const;
/**
 * The recordings keep each provider's own word for a reply that hit its length limit; `meaningOf`
 * maps them all to "length".
 */
const LENGTH_WORDS = ["length", "max_tokens", "max_output_tokens", "MAX_TOKENS"];
/**
 * Small sizes split line ends and multi-byte characters: a Chinese character takes three bytes in
 * UTF-8, so chunks of 1 or 2 bytes break it.
 */
const CHUNK_SIZES = [1, 1, 2, 3, 5, 17, 64, 300];

describeWithSamples("recorded answers of real providers", () => {
  const answers = recordedAnswers();
  const streams = answers.filter(({ status, file }) => status === 200 && file !== WITH_HOSTED_TOOL);

  test.each(streams)("$file folds to what it means, in any chunks", async (answer) => {
    // The seed is the length of the recording, so a failure comes back with the same chunks on the
    // next run.
    const choose = seededChoices(answer.bytes.length);
    // Everything at once, then byte by byte, then a seeded mix of sizes.
    for (const nextSize of [() => Infinity, () => 1, () => choose(CHUNK_SIZES)]) {
      const stream = streamFrom(answer.api, fetchOf(answer.bytes, { nextSize }));
      expectWellFormed(await eventsOf(stream));
      const reply = await stream.result();
      const { input, output, cacheRead, cacheWrite } = reply.usage;
      // Our `input` leaves out cached tokens while the recorded count includes them. With input
      // 10, cache read 90 and cache write 0, the recorded input is 100.
      expect({
        ...summaryOf(reply),
        stopReason: reply.stopReason,
        usage: {
          inputTokens: input + cacheRead + cacheWrite,
          outputTokens: output,
          cacheReadTokens: cacheRead,
          cacheWriteTokens: cacheWrite,
        },
      }).toEqual(meaningOf(answer));
    }
  });

  test.each(streams)("$file, cut off anywhere, never passes for complete", async (answer) => {
    const { api, bytes } = answer;
    const whole = await streamFrom(api, fetchOf(bytes)).result();
    const complete = endOfTerminalEvent(bytes);
    for (const length of cutsOf(bytes)) {
      const events = await eventsOf(streamFrom(api, fetchOf(bytes.subarray(0, length))));
      const terminal = events.filter(({ type }) => type === "done" || type === "error");
      const last = events.at(-1);
      // Exactly one event may end the stream, and it has to be the last one, whether it is "done"
      // or "error".
      if (terminal.length !== 1 || terminal[0] !== last) expect.fail(`No single end at ${length}`);
      if (last?.type !== "done") continue;
      // A cut stream may end with "done" if the whole terminal event got through. What is lost
      // after it may be usage, so just the text and the stop reason are compared.
      expect(length).toBeGreaterThanOrEqual(complete);
      expect(summaryOf(last.message).text).toBe(answer.text);
      expect(last.reason).toBe(whole.stopReason);
    }
  });

  test.each(answers.filter(({ status }) => status !== 200))(
    "$file tells its status, and nothing of the provider's text",
    async ({ api, bytes, status, file }) => {
      const events = await eventsOf(streamFrom(api, fetchOf(bytes, { status, nextSize: () => 7 })));
      // Without a matching name `code` stays undefined and the message says "stream failure". A
      // file with "unknown-model" in its name and status 404 gives "Model provider error:
      // model_not_found (HTTP 404)".
      const [, code] = CODES.find(([part]) => file.includes(part)) ?? [];
      const errorMessage = `Model provider error: ${code ?? "stream failure"} (HTTP ${status})`;
      // An array in `toMatchObject` must match in length too, so not even a "start" may come
      // before the error.
      expect(events).toMatchObject([{ type: "error", error: { errorMessage } }]);
    },
  );
});

function meaningOf({ text, thinking, toolCalls, stopReason, usage }: RecordedAnswer) {
  const uncut = toolCalls.length > 0 ? "toolUse" : "stop";
  // A length limit wins over tool calls. A recording without a call id accepts any id that is not
  // empty, and one without usage expects zeros.
  return {
    text,
    thinking,
    toolCalls: toolCalls.map((call) => ({
      id: call.id ?? expect.stringMatching(/./),
      name: call.name,
      arguments: call.arguments ?? {},
    })),
    stopReason: LENGTH_WORDS.includes(stopReason) ? "length" : uncut,
    usage: usage ?? { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 },
  };
}

/** Each block starts once, ends once, and its deltas add up to its text. */
function expectWellFormed(events: readonly AssistantMessageEvent[]): void {
  const done = events.at(-1);
  expect(events[0]?.type).toBe("start");
  if (done?.type !== "done") expect.fail(`It ended with ${JSON.stringify(done)}`);
  done.message.content.forEach((block, index) => {
    const own = events.filter((event) => "contentIndex" in event && event.contentIndex === index);
    // The part after the underscore is the step, so an event type ending in "_delta" gives
    // "delta".
    const steps = own.map(({ type }) => type.split("_")[1]);
    // A block may have no delta at all, but nothing may come before its start or after its end.
    expect(steps.join(" ")).toMatch(/^start( delta)* end$/);
    const deltas = own.map((event) => ("delta" in event ? event.delta : "")).join("");
    if (block.type === "text") expect(deltas).toBe(block.text);
    if (block.type === "thinking") expect(deltas).toBe(block.thinking);
  });
}

/**
 * The quote and `\w` after the finish reason skip the chunks where it is still null. As `.` stops
 * at a line end, the match runs to the last brace of that same line.
 */
const TERMINAL_EVENT =
  /("finish_?[rR]eason": ?"\w|"type": ?"(message_stop|response\.completed|response\.incomplete)").*\}/;

function endOfTerminalEvent(bytes: Uint8Array): number {
  // Latin-1 gives one character per byte, so the index in the string is also an offset in the
  // bytes. UTF-8 would shift it after the first Chinese character.
  const found = TERMINAL_EVENT.exec(Buffer.from(bytes).toString("latin1"));
  if (!found) expect.fail("The recording has no terminal event.");
  return found.index + found[0].length;
}

/** Around every line end of the last 6,000 bytes, and at 100 places throughout. */
function cutsOf(bytes: Uint8Array): number[] {
  // For 25,000 bytes the step is 250, which gives 100 places. Place 0 is among them, so an empty
  // body is tried as well.
  const step = Math.ceil(bytes.length / 100);
  const isLineEnd = (at: number) => bytes[at] === 0x0a || bytes[at] === 0x0d;
  // The cuts lie closest near the end, where the terminal event is expected. Trying both sides of
  // a line end also separates a CR from its LF.
  return [...bytes.keys()].filter(
    (at) => at % step === 0 || (at > bytes.length - 6000 && [at - 1, at, at + 1].some(isLineEnd)),
  );
}
