/*
 * Runs the agent loop against scripted replies and checks how tool calls are answered. Each test
 * lists the model's replies and the tools, prompts once, and then reads the transcript, the
 * emitted events or the number of model requests. A trailing "unused" reply stands where the run
 * must already have ended, so a request too many shows up in the count or the transcript. Call ids
 * matter throughout, because several tools answer with their own id.
 */
import { expect, test } from "vitest";
import { replayGeminiOpenAISignatures } from "@/agent/transport/providers/gemini-signatures";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import {
  callsReply,
  scriptedAgent,
  testTool,
  toolText,
  transcriptOf,
} from "../../../tests/support/agent/agent-loop";
import type { Agent } from "./agent";
import { defaultConvertToLlm, toolCallsOf } from "./messages";

/**
 * Keeps both "toolResult" and "toolError" lines, so a failed call still counts as an answer.
 */
const resultsOf = (agent: Agent) => transcriptOf(agent).filter((line) => line.startsWith("tool"));

/**
 * Returns a function that throws when called, so it fits both `prepareArguments` and `execute`.
 * Its throw is synchronous, and is caught because `tool.execute` is called inside the `try`.
 */
const failing = (text: string) => () => {
  throw new Error(text);
};

test("each way in which a call fails goes back to the model, and the other calls run", async () => {
  const tools = [
    testTool("echo", { execute: async (_, args) => toolText(JSON.stringify(args)) }),
    testTool("refusing", { prepareArguments: failing("no arguments") }),
    testTool("throwing", { execute: failing("disk full") }),
    testTool("blocked"),
  ];
  // "many" is no number and fails validation, while the "5" of the last call is converted: that
  // tool receives and echoes the number 5.
  const invalid = { name: "echo", id: "invalid", arguments: { n: "many" } };
  const calls = ["missing", invalid, "refusing", "throwing", "blocked"];
  // The hook blocks without giving a reason, so the expected line for "blocked" is the default
  // text.
  const { agent } = scriptedAgent(
    [callsReply([...calls, { name: "echo", arguments: { n: "5" } }]), "done"],
    { tools, beforeToolCall: ({ toolCall }) => ({ block: toolCall.name === "blocked" }) },
  );
  await agent.prompt("go");
  expect(transcriptOf(agent).slice(2)).toEqual([
    "toolError: Tool missing not found. Call one of these: echo, refusing, throwing, blocked",
    expect.stringContaining('toolError: Validation failed for tool "echo"'),
    "toolError: no arguments",
    "toolError: disk full",
    "toolError: Tool execution was blocked",
    'toolResult: {"n":5}',
    "assistant: done",
  ]);
});

test("a call whose arguments can't be read runs no tool, not even one that needs none", async () => {
  // The tool exists and would accept the call, so only the check of `argumentsProblem` can stop
  // it.
  const unreadable = { name: "a", argumentsProblem: "Unexpected end" };
  const { agent } = scriptedAgent([callsReply([unreadable]), "done"], { tools: [testTool("a")] });
  await agent.prompt("go");
  expect(resultsOf(agent)).toEqual([
    expect.stringMatching(/^toolError: Tool call "a" was not executed: .*Unexpected end/),
  ]);
});

test("a tool is found under the names that models make of its own", async () => {
  // The first four names each contain the word "read" in some case and must reach the tool. The
  // last three contain no ASCII word character, so nothing is left of them and they become
  // "unknown".
  const names = ["functions.read", " read\n", "default_api:Read", "READ", "读 取", "", "写"];
  const calls = names.map((name, at) => ({ name, id: `${at}` }));
  const { agent } = scriptedAgent([callsReply(calls), "done"], { tools: [testTool("read")] });
  await agent.prompt("go");
  expect(resultsOf(agent).slice(0, 4)).toEqual([0, 1, 2, 3].map((id) => `toolResult: ${id}`));
  // A provider would refuse any other characters in the history.
  const sent = defaultConvertToLlm(agent.state.messages).flatMap(toolCallsOf);
  for (const { name } of sent) expect(name).toMatch(/^[\w-]{1,64}$/);
});

test("the same call with the same result ends the run at the fifth time in a row", async () => {
  const stuck = callsReply([{ name: "a", arguments: { n: 1 } }]);
  const other = callsReply([{ name: "a", arguments: { n: 2 } }]);
  // Four equal calls don't end the run, and the different fifth starts the count again. The next
  // five do end it, which makes 4 + 1 + 5 = 10 requests.
  const replies = [...Array(4).fill(stuck), other, ...Array(5).fill(stuck), "unused"];
  const tools = [testTool("a", { execute: async () => toolText("未修改") })];
  const { agent, model } = scriptedAgent(replies, { tools });
  await agent.prompt("go");
  expect(model.state.callCount).toBe(10);
  const { message } = safeAgentMessageError({ errorMessage: agent.state.errorMessage });
  expect(message).toMatch(/^模型反复发出同样的工具调用/);
});

test("calls that take turns and bring nothing new end the run as well", async () => {
  const calls = (...numbers: number[]) =>
    numbers.map((n) => callsReply([{ name: "a", arguments: { n } }]));
  const round = calls(1, 2, 3);
  // Twelve calls in rounds of three pass, and the new call 4 breaks the series. Twelve more and a
  // last call 1 then end the run at 12 + 1 + 12 + 1 = 26 requests, though no call ever directly
  // follows its equal.
  const replies = [round, round, round, round, calls(4), round, round, round, round, calls(1)];
  const tools = [testTool("a", { execute: async () => toolText("未修改") })];
  const { agent, model } = scriptedAgent([...replies.flat(), "unused"], { tools });
  await agent.prompt("go");
  expect(model.state.callCount).toBe(26);
  expect(agent.state.errorMessage).toBeDefined();
});

test("a model may read many texts again, also where a change fails now and then", async () => {
  // Calls 4, 9, 14 and 19 of a pass are refused edits and the other sixteen are reads. The second
  // pass repeats the first exactly, and the run must still reach "done" after 40 calls.
  const pass = Array.from({ length: 20 }, (_, n) =>
    callsReply([{ name: n % 5 === 4 ? "edit" : "read", arguments: { n } }]),
  );
  const edit = testTool("edit", {
    execute: async () => ({ ...toolText("没有找到：门"), isRefusal: true }),
  });
  const { agent } = scriptedAgent([...pass, ...pass, "done"], { tools: [testTool("read"), edit] });
  await agent.prompt("go");
  expect(transcriptOf(agent).at(-1)).toBe("assistant: done");
});

// The last column is the number of model requests. Equal refusals stop the run after 5 and
// reworded ones after 15. In the third row turns 9, 19 and 29 succeed, so no more than nine
// refusals follow each other and all 39 calls plus "done" are requested.
test.each([
  ["in the same words", () => "没有找到：门", 5],
  ["in other words each time", (n: number) => `没有找到：${n}`, 15],
  ["with a success now and then", (n: number) => (n % 10 === 9 ? "" : `没有找到：${n}`), 40],
])(
  "a model that words a refused change anew, refused %s, is stopped when nothing comes of it",
  async (_, refusal, turns) => {
    // Arguments differ on every turn, so no call repeats an earlier one and the stop has to come
    // from the refusals. The id doubles as the turn number, which `execute` reads back.
    const replies = Array.from({ length: 39 }, (_, n) =>
      callsReply([{ name: "a", id: `${n}`, arguments: { n } }]),
    );
    const tool = testTool("a", {
      async execute(id) {
        const text = refusal(Number(id));
        return { ...toolText(text || id), isRefusal: text !== "" };
      },
    });
    const { agent, model } = scriptedAgent([...replies, "done"], { tools: [tool] });
    await agent.prompt("go");
    expect(model.state.callCount).toBe(turns);
  },
);

test.each(["sequential", "parallel"] as const)(
  "no call of a cut reply runs (%s), and the model is asked again",
  async (toolExecution) => {
    const tools = [testTool("a"), testTool("b")];
    // A stop reason of "length" marks the reply as cut. It outweighs the execution mode, so both
    // modes must give the same two errors.
    const replies = [callsReply(["a", "b"], "length"), "done"];
    const { agent } = scriptedAgent(replies, { tools, toolExecution });
    await agent.prompt("go");
    expect(transcriptOf(agent).slice(2)).toEqual([
      expect.stringContaining('toolError: Tool call "a" was not executed'),
      expect.stringContaining('toolError: Tool call "b" was not executed'),
      "assistant: done",
    ]);
  },
);

// In the first row both calls terminate and one request is enough. In the second, "other" doesn't
// ask to terminate, so the model is asked again.
test.each([
  [["last", { name: "last", id: "again" }], 1],
  [["last", "other"], 2],
])("only a batch whose every result terminates ends the run", async (calls, requests) => {
  // The result has no `content`, which also covers the empty list that the answer falls back to.
  const execute = async () => ({ details: {}, terminate: true });
  const tools = [testTool("last", { execute }), testTool("other")];
  const { agent, model } = scriptedAgent([callsReply(calls), "done"], { tools });
  await agent.prompt("go");
  expect(model.state.callCount).toBe(requests);
});

test("an abort during a call leaves the later calls unstarted", async () => {
  const execute = async () => {
    agent.abort();
    return toolText("late");
  };
  const tools = [testTool("a", { execute }), testTool("b")];
  const { agent } = scriptedAgent([callsReply(["a", "b"]), "unused"], { tools });
  await agent.prompt("go");
  // One result is what the sequential way leaves: it answers "a" and stops before "b" has a start
  // event. The parallel way would have answered "b" with "Operation aborted".
  expect(resultsOf(agent)).toEqual(["toolResult: late"]);
  expect(agent.state.messages.at(-1)).toMatchObject({ stopReason: "aborted" });
});

// The batch asks for parallel execution in both rows. In the second, "quick" alone is marked
// sequential, and that is enough to make "slow" finish first.
test.each([
  [{}, ["quick", "slow"]],
  [{ executionMode: "sequential" }, ["slow", "quick"]],
] as const)("parallel calls end as they finish, and answer in order", async (mode, ends) => {
  // Waiting for `setImmediate` lets the other tool finish first whenever both run at once.
  const execute = async () => new Promise(setImmediate).then(() => toolText("slow"));
  const tools = [testTool("slow", { execute }), testTool("quick", mode)];
  const replies = [callsReply(["slow", "quick"]), "done"];
  const { agent, events } = scriptedAgent(replies, { tools, toolExecution: "parallel" });
  await agent.prompt("go");
  const ended = events.filter((event) => event.type === "tool_execution_end");
  expect(ended.map(({ toolName }) => toolName)).toEqual(ends);
  expect(resultsOf(agent)).toEqual(["toolResult: slow", "toolResult: quick"]);
});

test("`afterToolCall` overrides a result, and new content drops the old structure", async () => {
  const execute = async () => ({ ...toolText("old"), details: "kept", structuredContent: 1 });
  const { agent, events } = scriptedAgent([callsReply(["a"]), "done"], {
    tools: [testTool("a", { execute })],
    // The override names no `details`, so the old ones stay, while its new content makes the old
    // `structuredContent` disappear.
    afterToolCall: () => ({ content: toolText("new").content, isError: true }),
  });
  await agent.prompt("go");
  expect(resultsOf(agent)).toEqual(["toolError: new"]);
  expect(events.find(({ type }) => type === "tool_execution_end")).toMatchObject({
    result: { details: "kept", structuredContent: undefined },
  });
});

test("a listener that fails on a tool's progress fails the run, not the tool", async () => {
  const tool = testTool("a", {
    async execute(_id, _args, _signal, onUpdate) {
      onUpdate?.(toolText("half"));
      // The tool is still running when the listener's failure arrives, so the rejected update has
      // to be held until the tool is done without counting as unhandled.
      await new Promise(setImmediate);
      return toolText("whole");
    },
  });
  const { agent } = scriptedAgent([callsReply(["a"]), "unused"], { tools: [tool] });
  agent.subscribe(({ type }) => (type === "tool_execution_update" ? failing("deaf")() : undefined));
  await agent.prompt("go");
  // The tool itself succeeded, yet no result is recorded: the listener's error rejects before the
  // answer is emitted.
  expect([resultsOf(agent), agent.state.errorMessage]).toEqual([[], "deaf"]);
});

test("repeated call ids are made unique, and each signature goes back with its call", async () => {
  const call = (id: string, signature: string) => ({
    name: "a",
    id,
    thoughtSignature: JSON.stringify({ type: "gemini-openai-thought-signature", signature }),
  });
  const replies = [
    callsReply([call("call_0", "first")]),
    callsReply([call("call_0", "second"), call("call_1", "third"), call("call_1", "fourth")]),
    "done",
  ];
  const { agent } = scriptedAgent(replies, { tools: [testTool("a")] });
  await agent.prompt("go");

  const { messages } = agent.state;
  const ids = messages.flatMap(toolCallsOf).map(({ id }) => id);
  // In the second reply "call_0" is taken by the first one. "call_1" belongs to a call of the same
  // reply, so the next free id is "call_2". The first "call_1" keeps its id, and the second
  // becomes "call_3", as 1 and 2 are taken by then.
  expect(ids).toEqual(["call_0", "call_2", "call_1", "call_3"]);
  expect(resultsOf(agent)).toEqual(ids.map((id) => `toolResult: ${id}`));
  expect(messages.flatMap((sent) => (sent.role === "toolResult" ? sent.toolCallId : []))).toEqual(
    ids,
  );
  // The request body carries bare ids, so each signature can be placed only by the id of its call.
  // The pattern below fails if a renamed call loses its signature or gets another's.
  const body = { messages: [{ role: "assistant", tool_calls: ids.map((id) => ({ id })) }] };
  const replayed = JSON.stringify(
    replayGeminiOpenAISignatures(body, agent.state.model, {
      messages: defaultConvertToLlm(messages),
    }),
  );
  expect(replayed).toMatch(/call_0.*first.*call_2.*second.*call_1.*third.*call_3.*fourth/);
});
