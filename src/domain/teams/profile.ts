/*
 * Defines what a named team is for each type of work, and builds and changes such teams. A profile
 * wraps settings whose type of work must match its own, and the settings hold one group of members
 * for each parent agent. New teams are parsed from the default settings, whereas the "with"
 * functions return changed copies and leave the given team as it was. Those copies aren't parsed
 * again, so limits and unique names are checked when the result next goes through a schema.
 */
import * as v from "valibot";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";
import { parse, type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import {
  LongAgentSubagentDefinitionsSchema,
  ScriptAgentSubagentDefinitionsSchema,
  ShortAgentSubagentDefinitionsSchema,
  type SubagentDefinition,
  withSubagentWebSearchMode,
} from "./members";

/** The agents that lead a team, by kind of work. */
const SHORT_WORKSPACE_AGENT_IDS = ["short"] as const;
const SCRIPT_WORKSPACE_AGENT_IDS = ["script"] as const;
const LONG_AGENT_IDS = ["long"] as const;

/**
 * The id lists drive these picklists, the required number of teams, the defaults and the check for
 * missing teams, so a new parent agent is added in its list.
 */
const ShortWorkspaceAgentIdSchema = v.picklist(SHORT_WORKSPACE_AGENT_IDS);
const ScriptWorkspaceAgentIdSchema = v.picklist(SCRIPT_WORKSPACE_AGENT_IDS);
const LongAgentIdSchema = v.picklist(LONG_AGENT_IDS);

/** Tasks of one call that run side by side in a team that allows it. */
export const SUBAGENT_PARALLEL_MAX_CONCURRENCY = 5;
/** Every child run of one call together, draws and their evaluators included. */
export const SUBAGENT_CHILD_RUN_MAX_CONCURRENCY = 10;

/** Whether several tasks of one call may run at once. */
const AgentTeamParallelSubagentsSchema = v.exactOptional(v.boolean(), false);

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
 * The length and the rule work together: with one id in the list, exactly one team fits, and the
 * rule names the agent that is missing or repeated.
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

/**
 * Same shape as the two above, but calls the shared check directly with its own ids and label.
 */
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
 * Built from the id list, so the defaults meet the rule that every parent agent has a team.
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

export const AGENT_TEAM_PROFILE_NAME_MAX_LENGTH = 80;

/**
 * The first character must be a letter or digit: "my-team" passes, "_team" doesn't. Spaces at the
 * ends are trimmed before the pattern is tested.
 */
export const AgentTeamProfileIdSchema = v.pipe(
  trimmedTextSchema(1, 120),
  v.regex(/^[A-Za-z0-9][A-Za-z0-9_-]*$/),
);
export const AgentTeamProfileNameSchema = trimmedTextSchema(1, AGENT_TEAM_PROFILE_NAME_MAX_LENGTH);

/** Where a team that was installed from the plaza came from. */
const AgentTeamMarketplaceSourceSchema = v.strictObject({
  teamId: trimmedTextSchema(1, 512),
  version: wholeNumberSchema(1),
  installedAt: workspaceTimestampSchema,
});

/**
 * Spread into every variant below, so that the three differ only in type of work and settings.
 */
const identity = {
  id: AgentTeamProfileIdSchema,
  name: AgentTeamProfileNameSchema,
  marketplaceSource: v.exactOptional(AgentTeamMarketplaceSourceSchema),
};

/** One named team, which serves one type of work. */
export const AgentTeamProfileSchema = v.variant("workspaceType", [
  v.strictObject({
    ...identity,
    workspaceType: v.literal("short"),
    settings: AgentTeamSettingsSchema,
  }),
  v.strictObject({
    ...identity,
    workspaceType: v.literal("script"),
    settings: ScriptAgentTeamSettingsSchema,
  }),
  v.strictObject({
    ...identity,
    workspaceType: v.literal("long"),
    settings: LongAgentTeamSettingsSchema,
  }),
]);
export type AgentTeamProfile = RecordOf<typeof AgentTeamProfileSchema>;

/**
 * Keyed by type of work, so the settings picked always carry the same type as the profile around
 * them.
 */
const DEFAULT_SETTINGS = {
  short: DEFAULT_AGENT_TEAM_SETTINGS,
  script: DEFAULT_SCRIPT_AGENT_TEAM_SETTINGS,
  long: DEFAULT_LONG_AGENT_TEAM_SETTINGS,
};

/** A team without members. */
export function createAgentTeam(
  id: string,
  name: string,
  workspaceType: WorkspaceType,
): AgentTeamProfile {
  // Parsing makes a bad id or name throw here: an empty name or one over 80 is refused.
  const settings = DEFAULT_SETTINGS[workspaceType];
  return parse(AgentTeamProfileSchema, { id, name, workspaceType, settings });
}

/** Enabled or not, in stored order. */
export function teamMembers({ settings }: AgentTeamProfile): readonly SubagentDefinition[] {
  // Joins the groups in order. Each settings schema allows one group, so this is that group's
  // list.
  return settings.teams.flatMap(({ subagents }) => subagents);
}

/**
 * Replaces the whole member list and keeps the parent agent, the other settings and the identity.
 */
export function withTeamMembers<Team extends AgentTeamProfile>(
  team: Team,
  subagents: readonly SubagentDefinition[],
): Team {
  // Every group gets the same list, which suits teams with a single group; with two, teamMembers
  // would return each member twice.
  const teams = team.settings.teams.map((group) => ({ ...group, subagents }));
  return { ...team, settings: { ...team.settings, teams } };
}

/**
 * For a team from elsewhere: its members search the web only in runs that do. Set to "on" by a
 * stranger, they would send queries about the work though the author has switched the search off.
 */
export function withFollowedWebSearch<Team extends AgentTeamProfile>(team: Team): Team {
  // Only "on" is changed, by dropping the field so that the member follows its parent agent.
  // Members set to "off" or already following are passed on as they are.
  const teams = team.settings.teams.map((group) => ({
    ...group,
    subagents: group.subagents.map((member) =>
      member.webSearchMode === "on" ? withSubagentWebSearchMode(member, "inherit") : member,
    ),
  }));
  return { ...team, settings: { ...team.settings, teams } };
}

/**
 * Changes the flag alone; the groups and their members are shared with the given team.
 */
export function withParallelSubagents<Team extends AgentTeamProfile>(
  team: Team,
  parallelSubagents: boolean,
): Team {
  return { ...team, settings: { ...team.settings, parallelSubagents } };
}

/**
 * The one field the completeness check needs, so the groups of all three types of work fit it.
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
 * Reports each repeated parent agent at its own place, then each expected one that never came up
 * at the list as a whole. For the ids ["short"], an empty list gives "Missing parent agent team:
 * short", and two "short" groups give one duplicate at place 1 and nothing missing.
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
    // Added after the check, or each group would count as its own duplicate.
    led.add(parentAgentId);
  });
  // Has to wait until all groups are seen, since an agent's group may stand anywhere in the list.
  for (const id of agentIds) {
    if (!led.has(id)) report(["teams"], `Missing ${label}: ${id}`);
  }
}
