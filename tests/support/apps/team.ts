import type { AgentApprovalMode } from "@/domain/agent/run-request";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import { parse } from "@/domain/core/schema";
import {
  ShortAgentSubagentDefinitionSchema,
  type SubagentDefinition,
} from "@/domain/teams/members";
import { createAgentTeam, withParallelSubagents, withTeamMembers } from "@/domain/teams/profile";
import type { RecordedRequest, ScriptedReply } from "../models/server";
import { type AgentApp, type AgentAppOptions, startAgentApp, toolCall } from "./agent";
import { doneValue } from "./outcome";

export type ChildReply = Exclude<ScriptedReply, (request: never) => unknown>;

/** What the model is asked for a member or an evaluator. */
export interface ChildRequest {
  readonly task: string;
  readonly isEvaluator: boolean;
  /** How many replies it has given before. */
  readonly turn: number;
  readonly system: string;
  readonly messages: readonly string[];
  readonly last: string;
  readonly toolNames: readonly string[];
  readonly raw: RecordedRequest;
}

export type ChildModel = (request: ChildRequest) => ChildReply | Promise<ChildReply>;

export interface TeamAppOptions extends AgentAppOptions {
  readonly parallel?: boolean;
}

/** An enabled member whose name is its id. */
export function member(id: string, changes: object = {}): SubagentDefinition {
  const texts = { name: id, description: `${id} 的职责`, systemPrompt: `你是 ${id}。` };
  return parse(ShortAgentSubagentDefinitionSchema, { id, ...texts, enabled: true, ...changes });
}

/** The whole app in team mode, with a team that was made and enabled through the store. */
export async function startTeamApp(
  members: readonly SubagentDefinition[],
  { parallel = false, ...options }: TeamAppOptions = {},
): Promise<AgentApp> {
  const app = await startAgentApp(options);
  const { workspaceType } = app.open;
  const { id, name } = { id: "team-test", name: "测试团队" };
  const empty = createAgentTeam(id, name, workspaceType);
  const team = withParallelSubagents(withTeamMembers(empty, members), parallel);
  doneValue(await app.state.changeAgentTeam({ type: "create", id, name, workspaceType }));
  doneValue(await app.state.changeAgentTeam({ type: "save", team }));
  doneValue(await app.state.changeAgentTeam({ type: "enable", teamId: id, enabled: true }));
  doneValue(await app.state.selectAgentTeamMode("team"));
  return app;
}

/**
 * Runs a prompt whose agent hands these tasks to its team, and returns the tool's result: nothing
 * after a stop. Once for each app, as its model goes on answering, later prompts too.
 */
export async function delegate(
  app: AgentApp,
  tasks: readonly object[],
  childModel: ChildModel,
  approvalMode: AgentApprovalMode = "request-approval",
  end: ChildReply = "都办完了。",
): Promise<string | undefined> {
  let result: string | undefined;
  const ownReplies = [{ ...toolCall("spawn_subagent", { tasks }), chunkSize: 500 }, end];
  const reply: ScriptedReply = (raw) => {
    app.server.reply(reply);
    const request = childRequest(raw);
    if (!request.toolNames.includes("spawn_subagent")) return childModel(request);
    const next = ownReplies.shift();
    if (next === end) result = request.last;
    return next ?? "好。";
  };
  app.server.reply(reply);
  doneValue(await app.state.sendPrompt("分头写吧", { approvalMode }));
  return result;
}

/** The events of this type in the last reply. */
export function replyEvents<Type extends AgentProcessEvent["type"]>(app: AgentApp, type: Type) {
  return (app.reply.agentEvents ?? []).filter(
    (event): event is Extract<AgentProcessEvent, { type: Type }> => event.type === type,
  );
}

export function childRequest(raw: RecordedRequest): ChildRequest {
  const { messages: sent = [], tools = [] } = raw.body ?? {};
  const messages = sent.map(({ content }) =>
    Array.isArray(content) ? content.map(({ text }) => text).join("") : String(content ?? ""),
  );
  const [system = "", ...others] = messages;
  const toolNames = tools.map((tool) => tool.function.name);
  return {
    task: others.find((text) => !/^【(本轮可按需|前置任务)/.test(text)) ?? "",
    isEvaluator: toolNames.includes("select_candidate"),
    turn: sent.filter(({ role }) => role === "assistant").length,
    system,
    messages: others,
    last: others.at(-1) ?? "",
    toolNames,
    raw,
  };
}
