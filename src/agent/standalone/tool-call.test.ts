import { expect, test } from "vitest";
import { callsReply, testTool, toolText } from "../../../tests/support/agent/agent-loop";
import { runToolCall } from "./tool-call";

const toolCall = { type: "toolCall", id: "1", name: "read", arguments: { n: 1 } } as const;

test("one call is run with the given tools and hooks, and reports its partial results", async () => {
  const updates: unknown[] = [];
  const tool = testTool("read", {
    async execute(_id, args, _signal, onUpdate) {
      onUpdate?.(toolText("一半"));
      return toolText(JSON.stringify(args));
    },
  });
  const options = { assistantMessage: callsReply([toolCall]), context: { messages: [] } };
  const outcome = await runToolCall(toolCall, {
    ...options,
    tools: [tool],
    onUpdate: (partial) => updates.push(partial),
    afterToolCall: () => ({ terminate: true }),
  });
  expect(updates).toEqual([toolText("一半")]);
  expect(outcome).toMatchObject({
    isError: false,
    result: { ...toolText('{"n":1}'), terminate: true },
  });

  const inContext = { ...options, context: { messages: [], tools: [tool] } };
  const beforeToolCall = () => ({ block: true, reason: "不行" });
  expect(await runToolCall(toolCall, { ...inContext, beforeToolCall })).toMatchObject({
    isError: true,
    result: toolText("不行"),
  });
  expect(await runToolCall(toolCall, options)).toMatchObject({ isError: true });
});
