import { writingAgentProfileForWorkspace } from "@/domain/agent/profiles";
import type { WritingAgentRunRequest } from "@/domain/agent/run-request";
import { settingsForSelectedModel } from "@/domain/agent/run-settings";
import type { WritingAgentRuntimeContext } from "@/domain/agent/runtime-context";
import type { WritingAgentToolName } from "@/domain/agent/tools/names";
import type { AgentWorkspacePort } from "@/domain/agent/workspace-port";
import { defaultBookWritingContext } from "@/domain/books/writing-contexts";
import type { AgentMessageTarget } from "@/domain/conversation/chat-message";
import { assertWorkspaceStableId } from "@/domain/core/workspace-ids";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { resolveLongWritingContext } from "@/domain/novels/long-writing-context";
import { renderProposalSettlements } from "@/domain/proposals/settlements";
import { type BookPromptSnapshot, bookPromptSnapshotFromDirectory } from "./prompts/book-snapshot";
import { renderWritingAgentSystemPrompt } from "./prompts/system-prompt";
import {
  appendActiveDocument,
  renderFallbackUserMessage,
  renderWritingAgentUserMessage,
} from "./prompts/user-message";
import type { WritingAgentRunContext } from "./run-context";

export interface ContextBuilderOptions {
  readonly workspacePort: Pick<AgentWorkspacePort, "loadRuntimeContext" | "capabilities">;
}

/** What a run knows of its work. */
interface WorkContext {
  readonly runtimeContext: WritingAgentRuntimeContext | null;
  readonly toolNames: readonly WritingAgentToolName[];
  readonly diagnostics: readonly string[];
  readonly userMessage: string;
}

/** Turns the store's request into the prompts and settings of one run. It writes nothing. */
export class WritingAgentContextBuilderV1 {
  constructor(private readonly options: ContextBuilderOptions) {}

  async build(request: WritingAgentRunRequest): Promise<WritingAgentRunContext> {
    const { workspace, contextCompaction } = request;
    const { runtimeContext, toolNames, diagnostics, userMessage } = workspace
      ? await this.loadWork(request, workspace)
      : withoutWork(request);
    const runSettings = settingsForSelectedModel(request.model, request.runSettings);
    const needsDocument = toolNames.length === 0 && workspace?.workspaceType !== "long";
    return {
      schemaVersion: 1,
      runId: request.runId,
      sessionId: request.sessionId,
      projectId: workspace?.projectId ?? null,
      workspaceType: workspace?.workspaceType ?? null,
      activeTarget: runtimeContext?.activeTarget ?? null,
      runtimeContext,
      model: request.model,
      runSettings,
      ...(request.webSearchEnabled && { webSearchEnabled: true }),
      history: request.history,
      ...(contextCompaction && { contextCompaction }),
      attachments: request.attachments,
      prompt: request.prompt,
      systemPrompt: renderWritingAgentSystemPrompt({
        agentId: workspace?.workspaceType ?? "short",
        tools: toolNames,
        approvalMode: runSettings.approvalMode,
        bookRuntime: bookRuntimeFromContext(runtimeContext),
      }),
      userMessage: needsDocument
        ? appendActiveDocument(userMessage, request.document)
        : userMessage,
      toolNames,
      toolExecutor: null,
      diagnostics,
    };
  }

  private async loadWork(
    { prompt, proposalSettlements }: WritingAgentRunRequest,
    { workspaceType, ...ids }: AgentMessageTarget,
  ): Promise<WorkContext> {
    const { workspacePort } = this.options;
    const projectId = assertWorkspaceStableId(ids.projectId);
    const activeDocumentId = assertWorkspaceStableId(ids.documentId);
    const stored = await workspacePort.loadRuntimeContext({
      projectId,
      workspaceType,
      activeDocumentId,
    });
    const capabilities = await workspacePort.capabilities(projectId, workspaceType);

    const { supportedTools } = writingAgentProfileForWorkspace(workspaceType);
    const lacksContinuity = workspaceType === "long" && !capabilities.longV2Complete;
    const method = resolveAgentsMd(workspaceType, stored.agentsMd);
    const runtimeContext = { ...stored, agentsMd: method.content };
    const settlements = renderProposalSettlements(proposalSettlements);
    return {
      runtimeContext,
      toolNames: capabilities.toolNames
        .filter((name) => supportedTools.includes(name))
        .filter((name) => !(lacksContinuity && name === "propose_continuity_commit")),
      diagnostics: [
        ...capabilities.diagnostics,
        ...(lacksContinuity ? ["长篇 V2 连续性能力不完整，本轮未装配连续性提交工具。"] : []),
        ...method.diagnostics,
      ],
      userMessage: renderWritingAgentUserMessage(runtimeContext, prompt, settlements),
    };
  }
}

function withoutWork(request: WritingAgentRunRequest): WorkContext {
  const { content, diagnostics } = resolveAgentsMd("short", request.workspaceContext ?? "");
  const settlements = renderProposalSettlements(request.proposalSettlements);
  return {
    runtimeContext: null,
    toolNames: [],
    diagnostics,
    userMessage: renderFallbackUserMessage(request, content, diagnostics, settlements),
  };
}

/** The built-in method stands in for a missing one, for this run only. */
function resolveAgentsMd(
  workspaceType: WorkspaceType,
  stored: string,
): { readonly content: string; readonly diagnostics: readonly string[] } {
  if (workspaceType === "long") return resolveLongWritingContext(stored);
  if (stored.trim() !== "") return { content: stored, diagnostics: [] };
  return {
    content: defaultBookWritingContext(workspaceType),
    diagnostics: ["作品写作方法缺失，本轮使用内置方法且不会自动覆盖 AGENTS.md。"],
  };
}

function bookRuntimeFromContext(
  context: WritingAgentRuntimeContext | null,
): BookPromptSnapshot | undefined {
  if (context?.directory.kind !== "book") return undefined;
  const bookType = context.workspaceType === "script" ? "script" : "short";
  return bookPromptSnapshotFromDirectory(context.directory, context.activeTarget, bookType);
}
