// The tools, prompt and first messages of one member, as far as its mode allows them.
import { type AgentMessage, userTextMessage } from "@/agent/loop/messages";
import type { AgentTool } from "@/agent/loop/tool";
import { webToolNamesFor, withoutWebTools, withWebSearchPrompt } from "@/agent/web-search/prompt";
import type { WebSearchSession } from "@/agent/web-search/session";
import { withWebSearchTool } from "@/agent/web-search/tools";
import { assertRunning } from "@/agent/writing/gateway/assert-running";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import { renderMaterialContext } from "@/agent/writing/prompts/resources";
import type { ToolRunContext, WritingToolHost } from "@/agent/writing/tools/execution";
import { createKilnWritingAgentTools } from "@/agent/writing/tools/tool-set";
import { QuillmereError } from "@/domain/core/app-error";
import { subagentWebSearchAllowed } from "@/domain/teams/members";
import type { MemberTask, SubagentHandoff } from "@/domain/teams/subagent-call";
import type { SubagentCallContext } from "./call-context";
import type { ChildEquipment } from "./child-agent";
import type { ChildRun } from "./child-run";
import { handoffMessage } from "./handoff";
import { interceptedExecutor } from "./intercepted-executor";
import type { SubagentModel } from "./models";
import { applySubagentAgentMode, subagentModeNote } from "./modes";
import { writingSubagentRequirements } from "./prompts/requirements";
import { buildSubagentSystemPrompt } from "./prompts/system-prompt";
import type { SubmittedChanges } from "./submitted-changes";
import { lockWorkspaceWrites, subagentParallelNote } from "./write-lock";

/**
 * What the helpers below share while one member is equipped; `changes` is the collector that
 * runMemberChild reads afterwards.
 */
interface MemberChild {
  readonly context: SubagentCallContext;
  readonly task: MemberTask;
  readonly handoffs: readonly SubagentHandoff[];
  readonly run: ChildRun;
  readonly model: SubagentModel;
  readonly changes: SubmittedChanges;
}

/**
 * These are taken out of the child's tool names in childSpec. The system prompt likewise tells a
 * child that it can't question the user.
 */
const PARENT_ONLY_TOOLS: ReadonlySet<string> = new Set(["load_skill", "ask_user_question"]);

/**
 * Builds in dependency order: the narrowed spec first, then the web session, the tools made from
 * both, and last the prompt, which lists those tools.
 */
export function equipMember(child: MemberChild): ChildEquipment {
  const { context, task, handoffs, model } = child;
  const member = task.entry.definition;
  const mode = member.agentMode;
  const handedOver = handoffs.length > 0 ? [handoffMessage(handoffs, model.config)] : [];
  // A mode's own note comes first. "standard" has none, so such a member gets the parallel note,
  // and only when the call runs its children in parallel.
  const note = subagentModeNote(mode) ?? (context.parallel ? subagentParallelNote() : undefined);
  // Returns before any tool or executor is made, so this mode works without a tool executor. The
  // member sees its prompt, the task and the handoffs, but no materials and no writing
  // requirements.
  if (mode === "pure-bare") {
    const systemPrompt = buildSubagentSystemPrompt(member, [], undefined, note);
    return { systemPrompt, tools: [], messages: handedOver };
  }

  const spec = childSpec(child);
  const webSession = webSessionOf(child);
  const tools = buildMemberTools(child, spec, webSession);
  // The live book state is passed only when its directory is complete; otherwise the requirements
  // fall back to the snapshot from the run's start.
  const requirements = writingSubagentRequirements({
    spec,
    mode,
    live: context.options.bookState.directoryComplete ? context.options.bookState : undefined,
    webToolNames: webSession && webToolNamesFor(webSession.providerId),
  });
  // Web tools stay out of the general list here, and withWebSearchPrompt then gets the full tool
  // list to describe them.
  const prompt = buildSubagentSystemPrompt(member, withoutWebTools(tools), requirements, note);
  return {
    systemPrompt: withWebSearchPrompt(prompt, tools),
    tools,
    messages: [...materialMessages(spec), ...handedOver],
  };
}

function childSpec({ context: { spec }, model }: MemberChild): ToolRunContext {
  const toolNames = spec.toolNames.filter((name) => !PARENT_ONLY_TOOLS.has(name));
  // The overrides must follow the spread, or the parent's model, settings and tool names would
  // win.
  return { ...spec, model: model.config, runSettings: model.runSettings, toolNames };
}

function webSessionOf({ context, task }: MemberChild): WebSearchSession | undefined {
  const parentMay = context.spec.webSearchEnabled === true;
  // The member's own mode is weighed together with the parent's permission, where a missing flag
  // counts as false. The result may still be undefined if the run has no session.
  const may = subagentWebSearchAllowed(task.entry.definition.webSearchMode, parentMay);
  return may ? context.options.webSearchSession : undefined;
}

/**
 * The mode filter runs after the web tool is added, so it decides about that tool too. The id
 * prefix is the outermost layer, so everything beneath it, the executor included, sees the
 * prefixed id.
 */
function buildMemberTools(
  child: MemberChild,
  spec: ToolRunContext,
  webSession: WebSearchSession | undefined,
): readonly AgentTool[] {
  const { context, task, run, changes } = child;
  const { ask, transportDiagnostic, platform, bookState } = context.options;
  // Notes the proposal for this child's outcome, then passes it on to the parent's handler.
  const proposal: WritingToolHost["proposal"] = (staged) => {
    changes.add(staged, context.spec.runSettings.approvalMode);
    context.options.proposal(staged);
  };
  const host: WritingToolHost = { proposal, ask, transportDiagnostic, clock: platform.clock };
  const own = createKilnWritingAgentTools(spec, forkExecutor(child), host, bookState);
  const { agentMode } = task.entry.definition;
  return applySubagentAgentMode(withWebSearchTool(own, webSession), agentMode).map((tool) =>
    withCallIdPrefix(tool, run.identity.childId),
  );
}

/**
 * Gives the child its own fork of the parent's executor. The write lock wraps the fork from
 * outside, so it sits in front of the call-finishing layer.
 */
function forkExecutor({ context, task }: MemberChild): WritingAgentToolExecutor {
  const parent = context.spec.toolExecutor;
  if (!parent) throw new QuillmereError("configuration", "子智能体的独立工具执行通道不可用。");
  const fork = finishingStartedCalls(parent.fork(), context.signal);
  const { name, agentMode } = task.entry.definition;
  // The other modes keep no write tools, so locking matters just for standard members that run
  // beside others.
  if (!context.parallel || agentMode !== "standard") return fork;
  return lockWorkspaceWrites(fork, context.writeLock, `「${name}」（${task.key}）`);
}

/**
 * Only the parent's stop interrupts a call, not the child's deadline. A proposal that was stored but
 * never reported would be unknown to the other agents, while their later proposals build on it.
 */
function finishingStartedCalls(executor: WritingAgentToolExecutor, parentSignal: AbortSignal) {
  return interceptedExecutor(executor, (next) => async (toolCallId, params, childSignal) => {
    // The child's signal is looked at once, before the call starts. From then on the call runs
    // under the parent's signal, so a child deadline in mid-call lets it finish.
    assertRunning(childSignal);
    return next(toolCallId, params, parentSignal);
  });
}

/** The ids of proposals and of new objects come from the call's id, which two children may share. */
function withCallIdPrefix(tool: AgentTool, childId: string): AgentTool {
  // With childId "c1", call "7" reaches the tool as "c1:7", while a sibling's call "7" becomes
  // "c2:7".
  return { ...tool, execute: (id, ...rest) => tool.execute(`${childId}:${id}`, ...rest) };
}

function materialMessages({ runtimeContext, workspaceType }: ToolRunContext): AgentMessage[] {
  // Without a runtime context or a workspace type there is nothing to render, so no message is
  // sent, not even the heading.
  if (!runtimeContext || !workspaceType) return [];
  const materials = renderMaterialContext(runtimeContext.materialResources, workspaceType);
  return [userTextMessage(`【本轮可按需读取的素材上下文】\n${materials}`)];
}
