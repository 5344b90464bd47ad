import { expect, test } from "vitest";
import type { AgentToolResult } from "@/agent/loop/tool";
import { fauxAssistantMessage, fauxText, fauxThinking } from "@/agent/standalone/scripted/replies";
import { QuillmereError } from "@/domain/core/app-error";
import { scriptedAgent, toolText } from "../../../tests/support/agent/agent-loop";
import { KilnWritingAgentEventMapperV1 } from "./event-mapper";

const RUN = { runId: "r", projectId: null, workspaceType: null, activeTarget: null };
const CALL = { toolCallId: "c", toolName: "read" };
const TIME = "2026-01-01T00:00:00.000Z";

function newMapper() {
  return new KilnWritingAgentEventMapperV1({ ...RUN, model: { baseUrl: "" } }, { now: () => 0 });
}

test.each([
  [undefined, "参数已按领域契约校验。"],
  [{}, "{}"],
  ["字".repeat(5000), `${"字".repeat(2999)}…`],
  ["😀".repeat(2000), `${"😀".repeat(1499)}…`],
])("a call's arguments are summarised (%#)", (args, inputSummary) => {
  const events = newMapper().map({ type: "tool_execution_start", ...CALL, args });
  expect(events).toMatchObject([{ type: "tool-start", inputSummary }]);
});

test.each<[AgentToolResult, boolean, string]>([
  [toolText(" 磁盘已满 "), true, "磁盘已满"],
  [toolText("文".repeat(5000)), false, `${"文".repeat(3999)}…`],
  [toolText(" "), true, "工具执行失败，未形成写入。"],
  [{ details: { schemaVersion: 1, kind: "none" } }, false, "工具执行完成。"],
  [{ details: {} }, false, "工具已结束，但结果详情未通过校验。"],
])("a call's result is summarised (%#)", (result, isError, resultSummary) => {
  const events = newMapper().map({ type: "tool_execution_end", ...CALL, result, isError });
  expect(events).toMatchObject([{ status: isError ? "failed" : "succeeded", resultSummary }]);
});

test.each([
  ["想一想", "stop", "想一想"],
  ["", "stop", "模型未返回可展示的思考摘要。"],
  ["", "aborted", ""],
] as const)("thinking %j in a reply that ends with %s", async (thinking, stopReason, shown) => {
  const reply = fauxAssistantMessage([fauxThinking(thinking), fauxText("好")], { stopReason });
  const { agent, events } = scriptedAgent([reply]);
  await agent.prompt("go");
  const mapper = newMapper();
  const mapped = events.flatMap((event) => mapper.map(event));
  expect(mapped.map((event) => (event.type === "thinking-delta" ? event.delta : "")).join("")).toBe(
    shown,
  );
});

test.each([
  [undefined, "写作运行异常中断。"],
  [new Error("sk-secret"), "模型服务请求失败，请检查配置后重试。"],
  [new QuillmereError("storage", "长".repeat(3000)), `${"长".repeat(1999)}…`],
])("a run ends once, in words that the author may read (%#)", (failure, message) => {
  const mapper = newMapper();
  expect(mapper.terminalIfNeeded("failed", failure)).toMatchObject({ message });
  expect(mapper.terminalIfNeeded("cancelled")).toBeUndefined();
  expect(mapper.map({ type: "agent_end", messages: [] })).toEqual([]);
});

test("a delegate's events are renumbered and labelled, and its long thinking is split", () => {
  const mapper = newMapper();
  const own = { sequence: 77, occurredAt: TIME };
  const events = (
    [
      { ...own, type: "run-start" },
      { ...own, type: "tool-start", ...CALL, inputSummary: "字".repeat(3000) },
      { ...own, type: "tool-start", ...CALL, toolName: "made_up", inputSummary: "雨" },
      { ...own, type: "thinking-delta", delta: "想".repeat(50_001) },
    ] as const
  ).flatMap((event) => mapper.libraryProcess(event, "p", "素材"));
  expect(events).toMatchObject([
    { sequence: 1, toolCallId: "p:c", inputSummary: `素材 · ${"字".repeat(2995)}` },
    { sequence: 2, toolName: "made_up", inputSummary: "素材 · 雨" },
    { sequence: 3, type: "thinking-delta" },
    { sequence: 4, delta: "想" },
  ]);
});
