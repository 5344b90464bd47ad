import { expect, test } from "vitest";
import { libraryRunSpec } from "../../../tests/support/agent/library-agent";
import { required } from "../../../tests/support/required";
import { LibraryAgentEventMapper } from "./event-mapper";
import { buildLibraryAgentTools } from "./tools/tool-set";

function openMapper({ signal } = new AbortController()) {
  return new LibraryAgentEventMapper(libraryRunSpec(), { now: () => 0 }, signal);
}

test("a write that ends after the stop gives no mutation", async () => {
  const tool = required(buildLibraryAgentTools(libraryRunSpec()).at(-1));
  const result = await tool.execute("c", { mode: "append", body: "续" });
  const call = { toolCallId: "c", toolName: tool.name, result, isError: false };
  const stop = new AbortController();
  const mapper = openMapper(stop);
  expect(mapper.map({ type: "tool_execution_end", ...call })).toHaveLength(2);
  stop.abort();
  expect(mapper.map({ type: "tool_execution_end", ...call })).toMatchObject([
    { event: { status: "cancelled", resultSummary: "运行已停止，迟到工具结果未形成新提案。" } },
  ]);
});

test("a failed web tool shows its own text", () => {
  const result = { content: [{ type: "text", text: "搜索次数已用完。" } as const], details: {} };
  const call = { toolCallId: "c", toolName: "web_search", result, isError: true };
  expect(openMapper().map({ type: "tool_execution_end", ...call })).toMatchObject([
    { event: { status: "failed", resultSummary: "搜索次数已用完。" } },
  ]);
});

test("a loop that ends without a reply fails the run, once", () => {
  const mapper = openMapper();
  expect(mapper.map({ type: "agent_end", messages: [] })).toMatchObject([
    { event: { type: "run-end", message: "运行异常结束，未收到助手回复。" } },
    { type: "end", status: "failed", error: { code: "protocol" } },
  ]);
  expect(mapper.failure(new Error("late"))).toEqual([]);
});
