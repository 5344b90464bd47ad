import { createLibraryDelegation, type DelegationServices } from "@/agent/library/delegation";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import type { WritingAgentRunRequest } from "@/domain/agent/run-request";
import type { AgentWorkspacePort } from "@/domain/agent/workspace-port";
import { QuillmereError, toAppError } from "@/domain/core/app-error";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { ResolvedAgentTeam } from "@/domain/teams/resolved-team";
import type { Clock } from "@/platform/platform";
import { WritingAgentContextBuilderV1 } from "./context-builder";
import { AgentToolGatewayV1 } from "./gateway/tool-gateway";
import type { WritingAgentRunContext, WritingAgentSessionPort } from "./run-context";

export interface WritingAgentServiceOptions {
  readonly workspacePort: AgentWorkspacePort;
  readonly clock: Pick<Clock, "now">;
  readonly agentTeams: { resolve(workspaceType: WorkspaceType): Promise<ResolvedAgentTeam> };
  readonly libraryManagement: DelegationServices;
}

/** The entry of every writing run: prepares it and hands it to the session, one at a time. */
export class WritingAgentServiceV1 {
  private readonly contextBuilder: WritingAgentContextBuilderV1;
  private active: { readonly runId: string; readonly stop: AbortController } | undefined;

  constructor(
    private readonly session: WritingAgentSessionPort,
    private readonly options: WritingAgentServiceOptions,
  ) {
    this.contextBuilder = new WritingAgentContextBuilderV1(options);
  }

  /** Lazy. A failure while preparing is thrown before the first event, with no "run-end". */
  async *run(request: WritingAgentRunRequest): AsyncGenerator<WritingAgentEvent, void> {
    if (this.active) throw new QuillmereError("busy", "已有一个生成任务正在运行。");
    const stop = new AbortController();
    this.active = { runId: request.runId, stop };
    try {
      let context = await this.contextBuilder.build(request);
      if (!stop.signal.aborted) context = await this.withCollaborators(context, request);
      if (stop.signal.aborted) yield* cancelledBeforeSession(context, this.options.clock.now());
      else yield* this.session.run(context, stop.signal);
    } finally {
      this.active = undefined;
    }
  }

  stop(runId: string): void {
    if (this.active?.runId === runId) this.active.stop.abort();
  }

  withGateway(context: WritingAgentRunContext): WritingAgentRunContext {
    const { runId, projectId, workspaceType, runtimeContext } = context;
    if (context.toolNames.length === 0 || !projectId || !workspaceType) return context;
    const materials = runtimeContext?.materialResources.items ?? [];
    const toolExecutor = new AgentToolGatewayV1(this.options.workspacePort, {
      runId,
      projectId,
      workspaceType,
      approvalMode: context.runSettings.approvalMode,
      materialRevisions: new Map(
        materials.flatMap(({ runtimeId, revision }) => (revision ? [[runtimeId, revision]] : [])),
      ),
    });
    return { ...context, toolExecutor };
  }

  private async withCollaborators(
    built: WritingAgentRunContext,
    request: WritingAgentRunRequest,
  ): Promise<WritingAgentRunContext> {
    const context = this.withGateway(built);
    const team = request.agentTeamMode === "team" && (await this.resolveTeam(context));
    return this.withLibraryDelegation(team ? { ...context, team } : context, request);
  }

  private async resolveTeam(context: WritingAgentRunContext): Promise<ResolvedAgentTeam> {
    if (!context.workspaceType || !context.toolExecutor) {
      throw new QuillmereError("configuration", "团队模式仅适用于短篇、剧本或长篇创作智能体。");
    }
    const team = await this.options.agentTeams.resolve(context.workspaceType);
    if (team.definitions.length === 0) {
      throw new QuillmereError(
        "configuration",
        "当前智能体没有已启用且含可用成员的团队，请先在“智能体团队”中完成配置。",
      );
    }
    return team;
  }

  /** Libraries that can't be read don't keep the author from writing. */
  private async withLibraryDelegation(
    context: WritingAgentRunContext,
    request: WritingAgentRunRequest,
  ): Promise<WritingAgentRunContext> {
    if (!context.toolExecutor) return context;
    try {
      const delegation = await createLibraryDelegation(request, this.options.libraryManagement);
      if (!delegation) return context;
      const systemPrompt = `${context.systemPrompt}\n\n${delegation.parentPrompt}`;
      return { ...context, systemPrompt, libraryManagement: delegation };
    } catch (failure) {
      const diagnostic = `本轮资料库管理委派不可用：${toAppError(failure).message}`;
      return {
        ...context,
        userMessage: `${context.userMessage}\n\n【运行诊断】\n${diagnostic}`,
        diagnostics: [...context.diagnostics, diagnostic],
      };
    }
  }
}

function cancelledBeforeSession(
  { runId, projectId, workspaceType, activeTarget }: WritingAgentRunContext,
  now: number,
): readonly WritingAgentEvent[] {
  const run = { runId, projectId, workspaceType, occurredAt: new Date(now).toISOString() };
  return [
    { ...run, type: "run-start", sequence: 1, activeTarget },
    { ...run, type: "run-end", sequence: 2, status: "cancelled", message: "写作运行已停止。" },
  ];
}
