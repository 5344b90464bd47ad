/*
 * Feeds hand-written provider records of four wire APIs through foldRecords and compares the reply
 * that comes out with an expected one. The block for an API first defines small builders for its
 * records, then lists cases: a name, the records in order of arrival and the expected part of the
 * reply. testCases turns such a list into tests. The outcomes for broken, moderated, cut and
 * unreadable replies are shared constants, so the APIs are held to the same results although their
 * records differ.
 */
import { describe, expect, test } from "vitest";
import { foldRecords, summaryOf, type WireApiId } from "../../../../tests/support/agent/wire-apis";

/**
 * The reply is a partial pattern: object fields it leaves out aren't checked, so a case names just
 * what it is about. Lists inside it must still agree in length and order.
 */
type Case = readonly [name: string, records: readonly unknown[], reply: object];

/**
 * Expected where a reply breaks the protocol, as with an unknown finish reason or a snapshot that
 * contradicts the stream. Content that arrived before the fault isn't compared.
 */
const BROKEN = { stopReason: "error", errorMessage: "Model protocol error" };
/**
 * The message ends in the same word whichever one the provider sent, be it "sensitive", "refusal"
 * or "SAFETY".
 */
const MODERATED = { stopReason: "error", errorMessage: "Model provider error: content_filter" };
/**
 * Breaks off inside a JSON string, so it can't be parsed as it stands. The same text serves two
 * outcomes: after a stop for length the call counts as cut, after a normal end its arguments count
 * as unreadable.
 */
const CUT_ARGUMENTS = '{"title": "第';
/** A call that can't be read is handed on, for the model to send it again. */
const UNREADABLE = {
  stopReason: "toolUse",
  content: [
    {
      type: "toolCall",
      name: "write",
      arguments: {},
      argumentsProblem: expect.stringMatching(/./),
    },
  ],
};
/**
 * Joined, this is "\n<think>想<b></think>\n\n好". Both tags are split between chunks, and the "<"
 * after the thought turns out to begin "<b>", which belongs to the thought and must not be taken
 * for the closing tag.
 */
const TAGGED = ["\n<thi", "nk>想<", "b></thi", "nk>\n", "\n好"];
/**
 * The line breaks around the tags are gone. The order counts in this comparison: the text block
 * stands before the thought, although the thought was streamed first.
 */
const UNTAGGED = { content: [{ text: "好" }, { thinking: "想<b>", fromText: true }] };
/**
 * Arguments are left out here, since an empty object in a partial pattern would match any object.
 * testCases checks them with toEqual instead.
 */
const CUT = { stopReason: "length", content: [{ type: "toolCall", name: "write" }] };

function testCases(api: WireApiId, cases: readonly Case[]): void {
  // Each tuple is spread over the parameters, and %s takes the name from its first place.
  test.each(cases)("%s", async (_name, records, expected) => {
    const reply = await foldRecords(api, records);
    expect(reply).toMatchObject(expected);
    // Compared by identity, so a case must pass the CUT constant itself; an equal literal would
    // skip this check. A cut call must end up with no arguments at all, not with the half that
    // could be read.
    if (expected === CUT) expect(summaryOf(reply).toolCalls[0]?.arguments).toEqual({});
  });
}

describe("Chat Completions", () => {
  const delta = (fields: object) => ({ choices: [{ delta: fields }] });
  // The choice has no delta here, so the consumer also has to cope with a final record that
  // carries a finish reason alone.
  const end = (finish_reason = "stop") => ({ choices: [{ finish_reason }] });
  // The place holds the index and the id, and either may be missing. The arguments go in as given,
  // because the cases send text fragments as well as ready objects and lists.
  const call = (place: object, name: string, given: unknown) =>
    delta({ tool_calls: [{ ...place, function: { name, arguments: given } }] });
  // Shared by the interleaved and the consecutive calls. The interleaved case ends with a plain
  // "stop" and still expects toolUse, so the presence of calls decides and not the finish reason
  // alone.
  const twoCalls = {
    stopReason: "toolUse",
    content: [
      { id: "a", name: "read", arguments: { n: 1 } },
      { id: "b", name: "read", arguments: { n: 2 } },
    ],
  };
  const counts = { prompt_tokens: 12, completion_tokens: 3 };
  // The total is 12 + 3 = 15. When 10 of the 12 prompt tokens are cached, the input falls to 12 -
  // 10 = 2 and the total stays at 2 + 10 + 3 = 15.
  const usage = { input: 12, output: 3, totalTokens: 15 };
  const details = [
    { type: "reasoning.text", text: "先想" },
    { type: "reasoning.encrypted", data: "x" },
  ];
  // The signature is compared as a string, so the order of the keys matters. An empty list is
  // meaningful too: it is what remains when the thought came in the plain reasoning field.
  const signed = (kept: object[]) =>
    JSON.stringify({ type: "completions-reasoning", details: kept });

  // In the interleaved case the index tells the fragments apart: '{"n"' and ":2}" join to {"n":2}
  // for call b, while an empty id or name leaves what call a already has. In the two cases after
  // it, both calls share one place, so a changed id has to open the second call. Usage may come
  // after the finish reason, so folding can't stop there.
  testCases("openai-completions", [
    ...["eos", "eos_token"].map(
      (word): Case => [word, [delta({ content: "好" }), end(word)], { stopReason: "stop" }],
    ),
    ["an unknown finish reason", [end("exploded")], BROKEN],
    ...["content_filter", "sensitive", "data_inspection_failed"].map(
      (word): Case => [word, [end(word)], MODERATED],
    ),
    ["usage in Groq's field", [{ ...end(), x_groq: { usage: counts } }], { usage }],
    ["usage in the choice", [{ choices: [{ finish_reason: "stop", usage: counts }] }], { usage }],
    [
      "cached tokens after the finish reason",
      [end(), { choices: [], usage: { ...counts, prompt_tokens_details: { cached_tokens: 10 } } }],
      { usage: { input: 2, cacheRead: 10, totalTokens: 15 } },
    ],
    [
      "content as a list",
      [
        delta({ content: [{ type: "thinking", thinking: [{ type: "text", text: "想" }] }] }),
        delta({ content: [{ type: "text", text: "好" }] }),
        delta({ content: "的" }),
        end(),
      ],
      { content: [{ thinking: "想", fromText: true }, { text: "好的" }] },
    ],
    [
      "reasoning details are kept in the signature",
      [...[...details, { type: "other" }].map((one) => delta({ reasoning_details: [one] })), end()],
      { content: [{ thinking: "先想", thinkingSignature: signed(details) }] },
    ],
    [
      "the reasoning field is remembered, also when the reply breaks off",
      [delta({ reasoning: "想" })],
      { stopReason: "error", content: [{ thinking: "想", thinkingSignature: signed([]) }] },
    ],
    [
      "interleaved calls, with empty or repeated ids and names",
      [
        call({ index: 0, id: "a" }, "read", {}),
        call({ index: 1, id: "b" }, "read", '{"n"'),
        call({ index: 0, id: "" }, "", { n: 1 }),
        call({ index: 1, id: "b" }, "read", ":2}"),
        end(),
      ],
      twoCalls,
    ],
    ...[{}, { index: 0 }].map(
      (place): Case => [
        `a new id and name start a new call at ${JSON.stringify(place)}`,
        [
          call({ ...place, id: "a" }, "read", '{"n"'),
          call(place, "", ":1}"),
          call({ ...place, id: "b" }, "read", '{"n"'),
          call(place, "", ":2}"),
          end("tool_calls"),
        ],
        twoCalls,
      ],
    ),
    ["cut inside a call", [call({ id: "a" }, "write", CUT_ARGUMENTS), end("length")], CUT],
    [
      "cut before a call's name",
      [call({ id: "a" }, "", ""), end("length")],
      { stopReason: "length", content: [] },
    ],
    ["broken arguments", [call({ id: "a" }, "write", CUT_ARGUMENTS), end()], UNREADABLE],
    ["arguments that are a list", [call({ id: "a" }, "write", "[]"), end()], UNREADABLE],
    ["the same, not as text", [call({ id: "a" }, "write", [1]), end()], UNREADABLE],
    [
      "a call without a name",
      [call({ id: "a" }, "", "{}"), end()],
      { stopReason: "toolUse", content: [{ name: "", argumentsProblem: "no tool was named" }] },
    ],
    ["thinking in tags", [...TAGGED.map((content) => delta({ content })), end()], UNTAGGED],
    [
      "a text that only begins like such a tag",
      [delta({ content: "<" }), delta({ content: "thin" }), end()],
      { content: [{ text: "<thin" }] },
    ],
    [
      "the last thought and the first words in one chunk",
      [
        delta({ reasoning_content: "想" }),
        delta({ reasoning_content: "好", content: "雨夜" }),
        delta({ content: "里" }),
        end(),
      ],
      { content: [{ thinking: "想好" }, { text: "雨夜里" }] },
    ],
  ]);

  test("calls without ids get one each, also when the name comes with every fragment", async () => {
    // The first two fragments join to {"n":{"m":1}}, which is complete, so the third has to open a
    // new call. The second one also begins with a brace, so a leading brace alone is no sign of a
    // new call.
    const fragments = ['{"n":', '{"m":1}}', '{"n":2}'].map((text) => call({}, "read", text));
    const { toolCalls } = summaryOf(await foldRecords("openai-completions", [...fragments, end()]));
    expect(toolCalls.map((one) => one.arguments)).toEqual([{ n: { m: 1 } }, { n: 2 }]);
    // With "" put in beforehand, a size of 3 proves that both ids are non-empty and differ from
    // each other.
    expect(new Set(["", ...toolCalls.map(({ id }) => id)]).size).toBe(3);
  });
});

describe("Responses", () => {
  // Puts records at output index 0 unless the fields say otherwise. The case about items without
  // an index therefore writes its stream records by hand.
  const event = (type: string, fields: object) => ({
    type: `response.${type}`,
    output_index: 0,
    ...fields,
  });
  // The final event repeats the whole output as a snapshot, which must agree with what was
  // streamed before it. Without arguments the output is empty.
  const completed = (...output: object[]) => event("completed", { response: { output } });
  const incomplete = (reason: string, ...output: object[]) =>
    event("incomplete", { response: { output, incomplete_details: { reason } } });
  const message = (part: object) => ({ type: "message", role: "assistant", content: [part] });
  const said = (text: string) => message({ type: "output_text", text });
  // The extra fields set a status or an item id. That id is separate from call_id and is what
  // stream records refer to by item_id.
  const call = (given: unknown, more = {}) => ({
    type: "function_call",
    call_id: "a",
    name: "write",
    arguments: given,
    ...more,
  });
  const summary = (summary_index: number, delta: string) =>
    event("reasoning_summary_text.delta", { summary_index, delta });
  // The summary is empty, so the thought must come from the deltas. The expected signature is this
  // whole item as JSON, encrypted content included.
  const reasoning = { type: "reasoning", summary: [], encrypted_content: "x" };
  // A snapshot may go on from here, as "雨夜" does, but "晴天" doesn't begin with this text and counts
  // as broken.
  const textDelta = event("output_text.delta", { delta: "雨" });
  const openedCall = (delta: string) => [
    event("output_item.added", { item: call("") }),
    event("function_call_arguments.delta", { delta }),
  ];
  // The item is closed as incomplete, yet that doesn't settle the outcome. An incomplete response
  // for max_output_tokens makes it a cut call, a completed one makes its arguments unreadable.
  const cutCall = [
    ...openedCall(CUT_ARGUMENTS),
    event("function_call_arguments.done", { arguments: CUT_ARGUMENTS }),
    event("output_item.done", { item: call(CUT_ARGUMENTS, { status: "incomplete" }) }),
  ];

  // Summary parts arrive as 1, 0, 3, 1 and must read 0, 1, 3: "一", "二。" and "四", joined by blank
  // lines. Part 1 may still grow after part 3 has come, as part 2 is missing between them. With 0,
  // 1, 0 the late piece of part 0 is an error instead. Arguments are compared by value: '{"n":
  // 1}', { n: 1 } and '{ "n":1 }' agree, but other values are refused even when the call is
  // closed.
  testCases("openai-responses", [
    [
      "a snapshot extends the text",
      [textDelta, completed(said("雨夜"))],
      { content: [{ text: "雨夜" }] },
    ],
    ["a snapshot contradicts the text", [textDelta, completed(said("晴天"))], BROKEN],
    [
      "a refusal is a text",
      [completed(message({ type: "refusal", refusal: "不" }))],
      { content: [{ text: "不" }] },
    ],
    [
      "summary parts come in order, gaps or not, and shut out the raw reasoning",
      [
        summary(1, "二"),
        summary(0, "一"),
        event("reasoning_text.delta", { delta: "raw" }),
        summary(3, "四"),
        summary(1, "。"),
        completed(reasoning),
      ],
      { content: [{ thinking: "一\n\n二。\n\n四", thinkingSignature: JSON.stringify(reasoning) }] },
    ],
    [
      "a part grows after the next was shown",
      [summary(0, "一"), summary(1, "二"), summary(0, "。")],
      BROKEN,
    ],
    [
      "items without output_index go by their ids",
      [
        { type: "response.output_item.added", item: { ...reasoning, id: "r" } },
        { type: "response.output_text.delta", item_id: "m", delta: "雨" },
        { type: "response.output_item.added", item: call("", { id: "f" }) },
        { type: "response.reasoning_text.delta", item_id: "r", delta: "想" },
        { type: "response.function_call_arguments.delta", item_id: "f", delta: '{"n":1}' },
        completed({ ...said("雨夜"), id: "m" }, call('{"n":1}', { id: "f" })),
      ],
      { content: [{ thinking: "想" }, { text: "雨夜" }, { arguments: { n: 1 } }] },
    ],
    [
      "arguments as an object repeat the streamed text",
      [
        ...openedCall('{"n": 1}'),
        event("output_item.done", { item: call({ n: 1 }) }),
        completed(call('{ "n":1 }')),
      ],
      { stopReason: "toolUse", content: [{ arguments: { n: 1 } }] },
    ],
    [
      "other arguments than were streamed",
      [...openedCall('{"n":1}'), completed(call('{"n":2}'))],
      BROKEN,
    ],
    [
      "other arguments for a closed call",
      [event("output_item.done", { item: call('{"n":1}') }), completed(call("{}"))],
      BROKEN,
    ],
    [
      "cut inside a call",
      [...cutCall, incomplete("max_output_tokens", call(CUT_ARGUMENTS, { status: "in_progress" }))],
      CUT,
    ],
    ["broken arguments", [...cutCall, completed(call(CUT_ARGUMENTS))], UNREADABLE],
    [
      "thinking in tags",
      [
        ...TAGGED.map((delta) => event("output_text.delta", { delta })),
        completed(said(TAGGED.join(""))),
      ],
      UNTAGGED,
    ],
    ["an item is still in progress", [completed(call("{}", { status: "in_progress" }))], BROKEN],
    ["moderated", [incomplete("content_filter")], MODERATED],
    ["incomplete for another reason", [incomplete("other")], BROKEN],
  ]);
});

describe("Anthropic", () => {
  // The block records carry no index, so deltas and stops have to find their block without one.
  const start = (content_block: object) => ({ type: "content_block_start", content_block });
  const delta = (fields: object) => ({ type: "content_block_delta", delta: fields });
  // Closes the open block, gives the stop reason and ends the message, in that order. A null
  // reason is passed on as it is, because the cases tell it apart from a message delta that never
  // came.
  const end = (stop_reason: string | null, usage?: object) => [
    { type: "content_block_stop" },
    { type: "message_delta", delta: { stop_reason }, usage },
    { type: "message_stop" },
  ];
  // A last delta with 10 new and 70 cached tokens replaces the 90, which gives 10 + 70 + 5 = 85 in
  // total. If it reports 0 input tokens, the 90 stays.
  const opening = { type: "message_start", message: { usage: { input_tokens: 90 } } };
  // The input at the start is empty and the text follows as a delta. The call isn't closed here;
  // the records of end do that.
  const cutCall = [
    start({ type: "tool_use", id: "a", name: "write", input: {} }),
    delta({ type: "input_json_delta", partial_json: CUT_ARGUMENTS }),
  ];

  // A null stop reason is accepted after a whole text, which then counts as "stop", but not when
  // there is no content. Without the message delta even a whole text is broken. Text that comes
  // after its block was closed is an error too and must not be dropped silently.
  testCases("anthropic-messages", [
    [
      "signature deltas add up",
      [
        start({ type: "thinking", thinking: "想", signature: "a" }),
        delta({ type: "signature_delta", signature: "b" }),
        ...end("end_turn"),
      ],
      { content: [{ thinking: "想", thinkingSignature: "ab" }] },
    ],
    [
      "redacted thinking shows nothing",
      [
        start({ type: "redacted_thinking", data: "x" }),
        delta({ type: "thinking_delta", thinking: "想" }),
        ...end("end_turn"),
      ],
      { content: [{ thinking: "", redacted: true, thinkingSignature: "x" }] },
    ],
    [
      "a call without deltas keeps its input",
      [start({ type: "tool_use", id: "a", name: "read", input: { n: 1 } }), ...end("tool_use")],
      { stopReason: "toolUse", content: [{ arguments: { n: 1 } }] },
    ],
    [
      "the last delta corrects the usage",
      [
        opening,
        ...end("end_turn", { input_tokens: 10, cache_read_input_tokens: 70, output_tokens: 5 }),
      ],
      { usage: { input: 10, cacheRead: 70, output: 5, totalTokens: 85 } },
    ],
    [
      "a last delta without a prompt corrects nothing",
      [opening, ...end("end_turn", { input_tokens: 0, output_tokens: 5 })],
      { usage: { input: 90, output: 5 } },
    ],
    ["cut inside a call", [...cutCall, ...end("max_tokens")], CUT],
    ["cut by a full window", [...cutCall, ...end("model_context_window_exceeded")], CUT],
    ["broken arguments", [...cutCall, ...end("tool_use")], UNREADABLE],
    [
      "thinking in tags",
      [
        start({ type: "text", text: "" }),
        ...TAGGED.map((text) => delta({ type: "text_delta", text })),
        ...end("end_turn"),
      ],
      UNTAGGED,
    ],
    [
      "text for a closed block",
      [start({ type: "text" }), ...end("end_turn"), delta({ type: "text_delta", text: "x" })],
      BROKEN,
    ],
    ["no stop reason and no content", end(null), BROKEN],
    [
      "no delta of the message",
      [start({ type: "text", text: "好" }), { type: "message_stop" }],
      BROKEN,
    ],
    [
      "no stop reason after a whole text",
      [start({ type: "text", text: "好" }), ...end(null)],
      { stopReason: "stop", content: [{ text: "好" }] },
    ],
    ["an unknown stop reason", end("pause_turn"), BROKEN],
    ["moderated", end("refusal"), MODERATED],
  ]);
});

describe("Google", () => {
  // An empty finish reason marks a chunk that isn't the last, since the consumer acts on non-empty
  // ones alone.
  const chunk = (finishReason: string, ...parts: object[]) => ({
    candidates: [{ content: { parts }, finishReason }],
  });
  // The prompt count includes the cached tokens, so the input is 10 - 4 = 6. Thoughts count as
  // output: 2 + 3 = 5. No total is given.
  const usageMetadata = {
    promptTokenCount: 10,
    cachedContentTokenCount: 4,
    candidatesTokenCount: 2,
    thoughtsTokenCount: 3,
  };

  // The id ends in _2 because two blocks precede the call: the thought, and the empty text that
  // exists just to hold signature "b". "OTHER" has two meanings: as a block reason for the prompt
  // it is moderation, as a finish reason it is a broken reply.
  testCases("google-generative-ai", [
    [
      "each part keeps its signature, and a call gets an id",
      [
        chunk(
          "",
          { text: "想", thought: true, thoughtSignature: "a" },
          { text: "", thoughtSignature: "b" },
        ),
        {
          ...chunk("STOP", { functionCall: { name: "read" }, thoughtSignature: "c" }),
          usageMetadata,
        },
      ],
      {
        stopReason: "toolUse",
        content: [
          { thinking: "想", thinkingSignature: "a" },
          { text: "", textSignature: "b" },
          { id: expect.stringMatching(/^google_\d+_2$/), thoughtSignature: "c" },
        ],
        usage: { input: 6, cacheRead: 4, output: 5 },
      },
    ],
    ["cut with a call", [chunk("MAX_TOKENS", { functionCall: { name: "write" } })], CUT],
    ["a blocked prompt", [{ promptFeedback: { blockReason: "OTHER" } }], MODERATED],
    ["a blocked reply", [chunk("SAFETY")], MODERATED],
    [
      "a call that the model got wrong",
      [chunk("MALFORMED_FUNCTION_CALL")],
      { errorMessage: "Model provider error: malformed_function_call" },
    ],
    ["an unknown finish reason", [chunk("OTHER")], BROKEN],
  ]);
});
