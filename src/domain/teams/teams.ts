import * as v from "valibot";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import {
  ScriptAgentSubagentDefinitionsSchema,
  ShortAgentSubagentDefinitionsSchema,
} from "./members";

/** The agents that lead a team, by kind of work. */
export const SHORT_WORKSPACE_AGENT_IDS = ["short"] as const;
export const SCRIPT_WORKSPACE_AGENT_IDS = ["script"] as const;
export const LONG_AGENT_IDS = ["long"] as const;

export const ShortWorkspaceAgentIdSchema = v.picklist(SHORT_WORKSPACE_AGENT_IDS);
export const ScriptWorkspaceAgentIdSchema = v.picklist(SCRIPT_WORKSPACE_AGENT_IDS);
export const LongAgentIdSchema = v.picklist(LONG_AGENT_IDS);

/** Tasks of one call that run side by side in a team that allows it. */
export const SUBAGENT_PARALLEL_MAX_CONCURRENCY = 5;
/** Every child run of one call together, draws and their evaluators included. */
export const SUBAGENT_CHILD_RUN_MAX_CONCURRENCY = 10;

/** Whether several tasks of one call may run at once. */
export const AgentTeamParallelSubagentsSchema = v.exactOptional(v.boolean(), false);

export const AgentTeamSchema = v.strictObject({
  parentAgentId: ShortWorkspaceAgentIdSchema,
  subagents: ShortAgentSubagentDefinitionsSchema,
});

export const ScriptAgentTeamSchema = v.strictObject({
  parentAgentId: ScriptWorkspaceAgentIdSchema,
  subagents: ScriptAgentSubagentDefinitionsSchema,
});

export const AgentTeamSettingsSchema = v.pipe(
  v.strictObject({
    workspaceType: v.literal("short"),
    parallelSubagents: AgentTeamParallelSubagentsSchema,
    teams: v.pipe(v.array(AgentTeamSchema), v.length(SHORT_WORKSPACE_AGENT_IDS.length)),
  }),
  rules(({ teams }, report) => validateCompleteAgentTeams(teams, report)),
);
export const AgentTeamSettingsInputSchema = AgentTeamSettingsSchema;
export type AgentTeamSettings = RecordOf<typeof AgentTeamSettingsSchema>;

export const ScriptAgentTeamSettingsSchema = v.pipe(
  v.strictObject({
    workspaceType: v.literal("script"),
    parallelSubagents: AgentTeamParallelSubagentsSchema,
    teams: v.pipe(v.array(ScriptAgentTeamSchema), v.length(SCRIPT_WORKSPACE_AGENT_IDS.length)),
  }),
  rules(({ teams }, report) => validateCompleteScriptAgentTeams(teams, report)),
);
export const ScriptAgentTeamSettingsInputSchema = ScriptAgentTeamSettingsSchema;
export type ScriptAgentTeamSettings = RecordOf<typeof ScriptAgentTeamSettingsSchema>;

export const WorkspaceAgentTeamSettingsSchema = v.variant("workspaceType", [
  AgentTeamSettingsSchema,
  ScriptAgentTeamSettingsSchema,
]);
export const WorkspaceAgentTeamSettingsInputSchema = WorkspaceAgentTeamSettingsSchema;
export type WorkspaceAgentTeamSettings = RecordOf<typeof WorkspaceAgentTeamSettingsSchema>;

export const DEFAULT_AGENT_TEAM_SETTINGS: AgentTeamSettings = {
  workspaceType: "short",
  parallelSubagents: false,
  teams: SHORT_WORKSPACE_AGENT_IDS.map((parentAgentId) => ({ parentAgentId, subagents: [] })),
};

export const DEFAULT_SCRIPT_AGENT_TEAM_SETTINGS: ScriptAgentTeamSettings = {
  workspaceType: "script",
  parallelSubagents: false,
  teams: SCRIPT_WORKSPACE_AGENT_IDS.map((parentAgentId) => ({ parentAgentId, subagents: [] })),
};

interface LedTeam {
  readonly parentAgentId: string;
}

export function validateCompleteAgentTeams(teams: readonly LedTeam[], report: ReportIssue): void {
  reportIncompleteTeams(teams, SHORT_WORKSPACE_AGENT_IDS, "parent agent team", report);
}

export function validateCompleteScriptAgentTeams(
  teams: readonly LedTeam[],
  report: ReportIssue,
): void {
  reportIncompleteTeams(teams, SCRIPT_WORKSPACE_AGENT_IDS, "script parent agent team", report);
}

function reportIncompleteTeams(
  teams: readonly LedTeam[],
  agentIds: readonly string[],
  label: string,
  report: ReportIssue,
): void {
  const led = new Set<string>();
  teams.forEach(({ parentAgentId }, place) => {
    if (led.has(parentAgentId)) {
      report(["teams", place, "parentAgentId"], `Duplicate ${label}: ${parentAgentId}`);
    }
    led.add(parentAgentId);
  });
  for (const id of agentIds) {
    if (!led.has(id)) report(["teams"], `Missing ${label}: ${id}`);
  }
}
