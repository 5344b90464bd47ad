import { validateToolArguments } from "@/agent/transport/tools/argument-validation";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import { type BookToolState, createBookToolState } from "@/agent/writing/tools/book/state";
import type { ToolRunContext } from "@/agent/writing/tools/execution";
import { createKilnWritingAgentTools } from "@/agent/writing/tools/tool-set";
import { writingAgentProfileForWorkspace } from "@/domain/agent/profiles";
import type { AgentQuestion } from "@/domain/agent/questions/questions";
import type { WritingAgentToolIntent } from "@/domain/agent/tools/intents";
import type { WritingAgentToolResult } from "@/domain/agent/tools/results";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { modelConfig } from "../models/configs";
import { sectionEditProposal } from "../works/proposals";
import { runtimeContext } from "./runtime-contexts";

export interface ToolSetup extends Partial<ToolRunContext> {
  readonly executor?: Partial<WritingAgentToolExecutor>;
  readonly bookState?: BookToolState;
}

export function plainResult(content: string): WritingAgentToolResult {
  return { content, details: { schemaVersion: 1, kind: "none" } };
}

/** The tools of a run in the work of `runtimeContext(type)`, over an executor that stages all. */
export function writingTools(workspaceType: WorkspaceType, setup: ToolSetup = {}) {
  const context = runtimeContext(workspaceType);
  const run: ToolRunContext = {
    runId: "run_1",
    projectId: context.projectId,
    workspaceType,
    activeTarget: null,
    runtimeContext: context,
    model: modelConfig("writer"),
    runSettings: { approvalMode: "request-approval", thinkingLevel: "off", temperature: 1 },
    toolNames: writingAgentProfileForWorkspace(workspaceType).supportedTools,
    ...setup,
  };
  const intents: WritingAgentToolIntent[] = [];
  const reported: object[] = [];
  const report = (record: object) => void reported.push(record);
  async function ask(question: AgentQuestion) {
    reported.push(question);
    return null;
  }
  const clock = { now: () => Date.UTC(2026, 0, 1), elapsed: () => 0 };
  const tools = createKilnWritingAgentTools(
    run,
    { ...stagingExecutor(intents), ...setup.executor },
    { proposal: report, ask, transportDiagnostic: report, clock },
    setup.bookState ?? createBookToolState(run),
  );

  let calls = 0;
  /** What the model reads after a call, which goes the same way as in the loop. */
  async function call(name: string, sent: unknown): Promise<string> {
    const tool = tools.find((candidate) => candidate.name === name);
    if (!tool) throw new Error(`No tool ${name}`);
    try {
      const prepared = tool.prepareArguments?.(sent) ?? sent;
      const args = validateToolArguments(tool, { name, arguments: prepared });
      const [part] = (await tool.execute(`call_${++calls}`, args)).content ?? [];
      return part?.type === "text" ? part.text : "";
    } catch (failure) {
      return `failed: ${(failure as Error).message}`;
    }
  }
  return { tools, call, intents, reported };
}

function stagingExecutor(intents: WritingAgentToolIntent[]): WritingAgentToolExecutor {
  const proposal = sectionEditProposal();
  const { id: proposalId, revision: proposalRevision, summary, targetLane } = proposal;
  const staged = { proposalId, proposalRevision, summary, targetLane };
  return {
    async execute(_, params) {
      const intent = params as WritingAgentToolIntent;
      intents.push(intent);
      if (!("summary" in intent)) return plainResult("结果");
      return { content: "已提交", details: { schemaVersion: 1, kind: "proposal", ...staged } };
    },
    startReply() {},
    consumeProposal: () => proposal,
    failedSaves: async () => [],
    fork: () => stagingExecutor(intents),
  };
}
