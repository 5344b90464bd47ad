/*
 * Drives an agent with scripted replies and checks what its owner can observe: the order of
 * events, the transcript, the queues and the state left behind. Transcripts and event types are
 * flattened into lists or strings, so a change in turn order shows as a moved word. Listeners and
 * hooks are set before the run they act on. The last group makes a stream function or a listener
 * throw and expects a closing reply instead.
 */
import { describe, expect, test } from "vitest";
import { agentLoop, agentLoopContinue } from "@/agent/standalone/event-streams";
import {
  callsReply,
  failureReply,
  scriptedAgent,
  testTool,
  transcriptOf,
} from "../../../tests/support/agent/agent-loop";
import { Agent } from "./agent";
import { endedReply } from "./events";
import { defaultConvertToLlm, userTextMessage } from "./messages";

/**
 * Throws directly rather than returning a stream whose final message is a failure, so closing the
 * run falls to the code around the loop.
 */
const throwing = () => {
  throw new Error("broken");
};

test("a run reports each step in order, after the state has taken it in", async () => {
  const { agent, events } = scriptedAgent([callsReply(["a"]), "done"], { tools: [testTool("a")] });
  const seen: unknown[] = [];
  agent.subscribe(async (event) => {
    if (event.type === "message_end") seen.push(agent.state.messages.at(-1) === event.message);
    if (event.type === "tool_execution_start") seen.push(...agent.state.pendingToolCalls);
  });
  await agent.prompt("go");

  // The first two pairs are the prompt and the reply that calls the tool, the third is the tool's
  // result, the fourth the last reply. Updates are left out of the comparison.
  const message = "message_start message_end";
  expect(events.flatMap(({ type }) => (type === "message_update" ? [] : type)).join(" ")).toBe(
    `agent_start turn_start ${message} ${message} tool_execution_start tool_execution_end ` +
      `${message} turn_end turn_start ${message} turn_end agent_end`,
  );
  expect(seen).toEqual([true, true, "a", true, true]);
  expect(agent.state.messages.at(-1)).toMatchObject({ thinkingLevel: "off" });
  expect(agent.state).toMatchObject({ isStreaming: false, pendingToolCalls: new Set() });
});

describe("queued messages", () => {
  // Both cases queue f before s1 and s2. One at a time, s1 and s2 each get their own reply and f
  // gets the fourth; with "all" they share reply 2, f gets reply 3 and the fourth scripted reply
  // stays unused.
  test.each([
    ["one-at-a-time", "go 1 s1 2 s2 3 f 4"],
    ["all", "go 1 s1 s2 2 f 3"],
  ] as const)("in mode %s, steering comes before follow-ups", async (steeringMode, expected) => {
    const { agent } = scriptedAgent(["1", "2", "3", "4"], { steeringMode });
    const unsubscribe = agent.subscribe((event) => {
      if (!endedReply(event)) return;
      // Without this, later replies would queue the three messages again.
      unsubscribe();
      agent.followUp(userTextMessage("f"));
      agent.steer(userTextMessage("s1"));
      agent.steer(userTextMessage("s2"));
    });
    await agent.prompt("go");
    expect(transcriptOf(agent).join(" ").replace(/\w+: /g, "")).toBe(expected);
  });

  test.each([
    ["a failed reply", failureReply("no"), undefined],
    ['the answer "end"', callsReply(["a"]), "end"],
  ] as const)("stay queued after %s", async (_, reply, action) => {
    const { agent, model } = scriptedAgent([reply, "unused"]);
    // Assigned before `prompt`, because a run takes its hooks at the start. In the first case the
    // hook returns undefined, so the failed reply alone must stop the run.
    agent.finishTurn = () => action && { action };
    agent.followUp(userTextMessage("f"));
    await agent.prompt("go");
    expect([model.state.callCount, agent.hasQueuedMessages()]).toEqual([1, true]);
  });

  test("let `continue` go on after a reply, which it otherwise refuses", async () => {
    const { agent } = scriptedAgent(["1", "2", "3", "4"], { systemPrompt: "rules" });
    await expect(agent.continue()).rejects.toThrow("No messages to continue from");
    await agent.prompt("go");
    await expect(agent.continue()).rejects.toThrow("Cannot continue from message role: assistant");
    agent.followUp(userTextMessage("f"));
    agent.steer(userTextMessage("s1"));
    agent.steer(userTextMessage("s2"));
    // s1 leaves the queue as the prompt and the first poll is answered with nothing; otherwise s2
    // would join s1 ahead of reply 2.
    await agent.continue();
    expect(transcriptOf(agent).join(" ").replace(/\w+: /g, "")).toBe("go 1 s1 2 s2 3 f 4");
  });
});

test("hooks add a turn and change its request, for this run only", async () => {
  const requests: unknown[] = [];
  const { agent, model } = scriptedAgent(["1", "2"], {
    streamFn: (requested, context, options) => {
      requests.push([options.reasoning, options.apiKey, context.messages.length]);
      return model.streamSimple(requested, context, options);
    },
    getApiKey: () => "key",
    transformContext: (messages) => messages.slice(-2),
    // After turn one the run has added "go" and "1": 2 < 3, so it goes on. After turn two it has
    // added four messages and may end.
    finishTurn: ({ newMessages }) => (newMessages.length < 3 ? { action: "continue" } : undefined),
    prepareNextTurn: () => ({ thinkingLevel: "high", messages: [userTextMessage("more")] }),
  });
  await agent.prompt("go");
  expect(transcriptOf(agent)).toEqual(["user: go", "assistant: 1", "user: more", "assistant: 2"]);
  // The second request is built from go, 1 and more, which `transformContext` cuts to the last
  // two.
  expect(requests).toEqual([
    [undefined, "key", 1],
    ["high", "key", 2],
  ]);
  expect(agent.state.thinkingLevel).toBe("off");
});

test("changed tools are declared before the next prompt, and a reset folds them in", async () => {
  const tools = [testTool("a"), testTool("b")];
  const { agent } = scriptedAgent(["1", "2"], { tools, systemPrompt: "rules" });
  await agent.prompt("go");
  // A new description counts as removing and adding a, while b is only removed.
  agent.state.tools = [testTool("a", { description: "new" })];
  await agent.prompt("again");
  const added = [{ name: "a", description: "new" }];
  expect(agent.state.messages.map(({ role }) => role).join()).toBe(
    "system,user,assistant,system,user,assistant",
  );
  expect(agent.state.messages[3]).toMatchObject({
    toolsAdded: added,
    toolsRemoved: [{ name: "a" }, { name: "b" }],
  });
  agent.reset();
  expect(agent.state.messages).toMatchObject([{ content: "rules", toolsAdded: added }]);
});

test("a second run is refused without disturbing the first", async () => {
  const { agent } = scriptedAgent(["1"]);
  // Not awaited: the run is marked active before `prompt` first yields, so the calls below meet a
  // busy agent.
  void agent.prompt("go");
  await expect(agent.prompt("again")).rejects.toThrow("already processing a prompt");
  await expect(agent.continue()).rejects.toThrow("before continuing");
  expect(() => agent.reset()).toThrow("before resetting");
  await agent.waitForIdle();
  expect(transcriptOf(agent)).toEqual(["user: go", "assistant: 1"]);
  expect(() => new Agent()).toThrow("No default stream function configured");
});

describe("a run that throws", () => {
  test.each(["error", "aborted"])("ends in a reply with the reason %s", async (stopReason) => {
    const { agent, events } = scriptedAgent([], { streamFn: throwing });
    if (stopReason === "aborted") agent.subscribe(() => agent.abort());
    await agent.prompt("go");
    expect(events.slice(-4).map(({ type }) => type)).toEqual([
      "message_start",
      "message_end",
      "turn_end",
      "agent_end",
    ]);
    expect(agent.state.messages.at(-1)).toMatchObject({ stopReason, errorMessage: "broken" });
    expect(agent.state.errorMessage).toBe("broken");
  });

  test("in the middle of a reply aborts its request", async () => {
    const { agent } = scriptedAgent(["a long reply"]);
    let request: AbortSignal | undefined;
    agent.subscribe((event, signal) => {
      request = signal;
      // The closing events contain no update, so this listener does not throw again while the run
      // is being closed.
      if (event.type === "message_update") throwing();
    });
    await agent.prompt("go");
    expect(agent.state.messages.at(-1)).toMatchObject({ stopReason: "error" });
    expect(request?.aborted).toBe(true);
  });

  test("closes the streams of `agentLoop` and `agentLoopContinue`", async () => {
    const { model } = scriptedAgent([]).agent.state;
    const config = { model, convertToLlm: defaultConvertToLlm };
    const messages = [userTextMessage("go")];
    expect(() => agentLoopContinue({ messages: [] }, config)).toThrow("no messages in context");
    for (const stream of [
      agentLoop(messages, { messages: [] }, config, undefined, throwing),
      agentLoopContinue({ messages }, config, undefined, throwing),
    ]) {
      const types: string[] = [];
      for await (const { type } of stream) types.push(type);
      expect(types.at(-1)).toBe("agent_end");
      expect(await stream.result()).toMatchObject([
        { stopReason: "error", errorMessage: "broken" },
      ]);
    }
  });
});
