import { expect, test } from "vitest";
import {
  callsReply,
  scriptedAgent,
  testTool,
  transcriptOf,
} from "../../../tests/support/agent/agent-loop";
import { guardEmptyToolArguments } from "./empty-arguments";

test("only a tool that needs arguments refuses a call without any", async () => {
  const strict = testTool("strict", {
    parameters: { type: "object", properties: { n: { type: "number" } }, required: ["n"] },
    prepareArguments: () => ({ n: 1 }),
  });
  const reported: string[] = [];
  const tools = guardEmptyToolArguments([strict, testTool("lax")], (name) => reported.push(name));
  const repaired = { name: "strict", id: "repaired", arguments: { other: 1 } };
  const { agent } = scriptedAgent([callsReply(["strict", "lax", repaired]), "done"], { tools });
  await agent.prompt("go");
  expect(transcriptOf(agent).slice(2, -1)).toEqual([
    expect.stringContaining("toolError: 未收到 strict 工具的调用参数"),
    "toolResult: lax",
    "toolResult: repaired",
  ]);
  expect(reported).toEqual(["strict"]);
});
