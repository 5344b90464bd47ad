import { expect, test } from "vitest";
import { settingsForSelectedModel } from "@/domain/agent/run-settings";
import { WRITING_AGENT_TOOL_NAMES } from "@/domain/agent/tools/names";
import { defaultBookWritingContext } from "@/domain/books/writing-contexts";
import { runRequest, runtimeContext } from "../../../tests/support/agent/runtime-contexts";
import { modelConfig } from "../../../tests/support/models/configs";
import { WritingAgentContextBuilderV1 } from "./context-builder";

function builder({ agentsMd = "多写动作。", longV2Complete = true } = {}) {
  return new WritingAgentContextBuilderV1({
    workspacePort: {
      loadRuntimeContext: async ({ workspaceType }) => runtimeContext(workspaceType, { agentsMd }),
      capabilities: async () => ({
        toolNames: WRITING_AGENT_TOOL_NAMES,
        longV2Complete,
        diagnostics: [],
      }),
    },
  });
}

test("a book gets the tools of its profile, and hears what became of its proposals", async () => {
  const proposalSettlements = { items: [{ title: "雨夜", status: "rejected" }] } as const;
  const context = await builder().build(runRequest("short", { proposalSettlements }));
  expect(context.toolNames).toHaveLength(7);
  expect(context.toolNames).not.toContain("list");
  expect(context.userMessage).toContain("《雨夜》：用户已拒绝，未写入");
  expect(context.userMessage).not.toContain("活动文档快照");
  expect(context).not.toHaveProperty("webSearchEnabled");
});

test("a novel that can't take continuity commits runs without that tool", async () => {
  const context = await builder({ longV2Complete: false }).build(runRequest("long"));
  expect(context.toolNames).not.toContain("propose_continuity_commit");
  expect(context.diagnostics).toEqual([expect.stringContaining("未装配连续性提交工具")]);
});

test("a blank AGENTS.md is replaced by the built-in method of the work's type", async () => {
  const context = await builder({ agentsMd: " \n" }).build(runRequest("script"));
  expect(context.runtimeContext?.agentsMd).toBe(defaultBookWritingContext("script"));
  expect(context.userMessage).toContain(defaultBookWritingContext("script"));
  expect(context.diagnostics).toEqual([expect.stringContaining("作品写作方法缺失")]);
});

test("a run outside any work has no tools, and is shown the open document instead", async () => {
  const document = { content: "雨停了。", originalLength: 30_000, truncated: true };
  const context = await builder().build(runRequest(undefined, { document }));
  expect(context).toMatchObject({ projectId: null, runtimeContext: null, toolNames: [] });
  expect(context.userMessage).toMatch(
    /未绑定作品工作区.*### 诊断\n- 作品写作方法缺失.*写得更紧张\n\n## 活动文档快照\n\n正文原长 30000 字.*雨停了。$/s,
  );
});

test.each([
  [true, { thinkingLevel: "off", temperature: 0 }, "off", 0],
  [true, { thinkingLevel: "low", temperature: 0.5 }, "low", 0.8],
  [true, { thinkingLevel: "max" }, "high", 0.8],
  [false, { thinkingLevel: "low" }, "off", 0.8],
])("settings are held to what the model offers (%#)", (reasoning, runSettings, level, heat) => {
  const model = modelConfig("writer", {
    reasoning,
    thinkingLevelOptions: ["low", "high"],
    defaultThinkingLevel: "high",
    temperatureOptions: [0, 0.8, 1.2],
  });
  expect(settingsForSelectedModel(model, runSettings)).toEqual({
    approvalMode: "request-approval",
    thinkingLevel: level,
    temperature: heat,
  });
});
