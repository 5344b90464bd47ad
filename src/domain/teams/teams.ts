/*
 * Validates the agent team settings for three kinds of work, short, script and long, and supplies
 * a default for each. A settings schema first checks the shape, with as many teams as there are
 * lead ids, and then passes the teams to a rule that looks for duplicate and missing leads. The id
 * tuples feed the picklists, the list lengths, the rules and the defaults, so a change to a tuple
 * reaches all four together.
 */
import * as v from "valibot";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import {
  LongAgentSubagentDefinitionsSchema,
  ScriptAgentSubagentDefinitionsSchema,
  ShortAgentSubagentDefinitionsSchema,
} from "./members";

/** The agents that lead a team, by kind of work. */
const SHORT_WORKSPACE_AGENT_IDS = ["short"] as const;
const SCRIPT_WORKSPACE_AGENT_IDS = ["script"] as const;
const LONG_AGENT_IDS = ["long"] as const;

const ShortWorkspaceAgentIdSchema = v.picklist(SHORT_WORKSPACE_AGENT_IDS);
const ScriptWorkspaceAgentIdSchema = v.picklist(SCRIPT_WORKSPACE_AGENT_IDS);
const LongAgentIdSchema = v.picklist(LONG_AGENT_IDS);

/** Tasks of one call that run side by side in a team that allows it. */
export const SUBAGENT_PARALLEL_MAX_CONCURRENCY = 5;
/** Every child run of one call together, draws and their evaluators included. */
export const SUBAGENT_CHILD_RUN_MAX_CONCURRENCY = 10;

/** Whether several tasks of one call may run at once. */
const AgentTeamParallelSubagentsSchema = v.exactOptional(v.boolean(), false);

/**
 * An unknown key is refused instead of dropped, and the lead id is limited to this kind of work,
 * so a team led by "script" cannot pass here.
 */
const AgentTeamSchema = v.strictObject({
  parentAgentId: ShortWorkspaceAgentIdSchema,
  subagents: ShortAgentSubagentDefinitionsSchema,
});

const ScriptAgentTeamSchema = v.strictObject({
  parentAgentId: ScriptWorkspaceAgentIdSchema,
  subagents: ScriptAgentSubagentDefinitionsSchema,
});

const LongAgentTeamSchema = v.strictObject({
  parentAgentId: LongAgentIdSchema,
  subagents: LongAgentSubagentDefinitionsSchema,
});

/**
 * The literal workspaceType keeps the three settings shapes apart. The length check alone would
 * not do: with two lead ids a and b, the list [a, a] has the right length while b has no team, so
 * the rule compares the ids themselves.
 */
export const AgentTeamSettingsSchema = v.pipe(
  v.strictObject({
    workspaceType: v.literal("short"),
    parallelSubagents: AgentTeamParallelSubagentsSchema,
    teams: v.pipe(v.array(AgentTeamSchema), v.length(SHORT_WORKSPACE_AGENT_IDS.length)),
  }),
  rules(({ teams }, report) => validateCompleteAgentTeams(teams, report)),
);
export type AgentTeamSettings = RecordOf<typeof AgentTeamSettingsSchema>;

export const ScriptAgentTeamSettingsSchema = v.pipe(
  v.strictObject({
    workspaceType: v.literal("script"),
    parallelSubagents: AgentTeamParallelSubagentsSchema,
    teams: v.pipe(v.array(ScriptAgentTeamSchema), v.length(SCRIPT_WORKSPACE_AGENT_IDS.length)),
  }),
  rules(({ teams }, report) => validateCompleteScriptAgentTeams(teams, report)),
);
export type ScriptAgentTeamSettings = RecordOf<typeof ScriptAgentTeamSettingsSchema>;

export const LongAgentTeamSettingsSchema = v.pipe(
  v.strictObject({
    workspaceType: v.literal("long"),
    parallelSubagents: AgentTeamParallelSubagentsSchema,
    teams: v.pipe(v.array(LongAgentTeamSchema), v.length(LONG_AGENT_IDS.length)),
  }),
  rules(({ teams }, report) =>
    reportIncompleteTeams(teams, LONG_AGENT_IDS, "long parent agent team", report),
  ),
);
export type LongAgentTeamSettings = RecordOf<typeof LongAgentTeamSettingsSchema>;

/**
 * Mapping over the id tuple gives the list the very length and leads that the schema asks for.
 * Each team starts without subagents.
 */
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

export const DEFAULT_LONG_AGENT_TEAM_SETTINGS: LongAgentTeamSettings = {
  workspaceType: "long",
  parallelSubagents: false,
  teams: LONG_AGENT_IDS.map((parentAgentId) => ({ parentAgentId, subagents: [] })),
};

/**
 * The completeness check reads nothing but the lead id, so team lists with differently typed
 * subagents can share it.
 */
interface LedTeam {
  readonly parentAgentId: string;
}

function validateCompleteAgentTeams(teams: readonly LedTeam[], report: ReportIssue): void {
  reportIncompleteTeams(teams, SHORT_WORKSPACE_AGENT_IDS, "parent agent team", report);
}

function validateCompleteScriptAgentTeams(teams: readonly LedTeam[], report: ReportIssue): void {
  reportIncompleteTeams(teams, SCRIPT_WORKSPACE_AGENT_IDS, "script parent agent team", report);
}

/**
 * Compares the leads with the expected ids in two passes. For expected ids [a, b] and teams [a, a]
 * it reports a duplicate at teams[1].parentAgentId and then a missing b on the list as a whole.
 */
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
    // Added after the test, or the first team of a lead would count as its own duplicate.
    led.add(parentAgentId);
  });
  for (const id of agentIds) {
    if (!led.has(id)) report(["teams"], `Missing ${label}: ${id}`);
  }
}
