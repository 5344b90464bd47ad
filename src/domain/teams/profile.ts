import * as v from "valibot";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";
import { parse, type RecordOf } from "@/domain/core/schema";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { withSubagentWebSearchMode } from "./member-web-search";
import type { SubagentDefinition } from "./members";
import {
  AgentTeamSettingsSchema,
  DEFAULT_AGENT_TEAM_SETTINGS,
  DEFAULT_LONG_AGENT_TEAM_SETTINGS,
  DEFAULT_SCRIPT_AGENT_TEAM_SETTINGS,
  LongAgentTeamSettingsSchema,
  ScriptAgentTeamSettingsSchema,
} from "./teams";

export const AGENT_TEAM_PROFILE_NAME_MAX_LENGTH = 80;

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
  const settings = DEFAULT_SETTINGS[workspaceType];
  return parse(AgentTeamProfileSchema, { id, name, workspaceType, settings });
}

/** Enabled or not, in stored order. */
export function teamMembers({ settings }: AgentTeamProfile): readonly SubagentDefinition[] {
  return settings.teams.flatMap(({ subagents }) => subagents);
}

export function withTeamMembers<Team extends AgentTeamProfile>(
  team: Team,
  subagents: readonly SubagentDefinition[],
): Team {
  const teams = team.settings.teams.map((group) => ({ ...group, subagents }));
  return { ...team, settings: { ...team.settings, teams } };
}

/**
 * For a team from elsewhere: its members search the web only in runs that do. Set to "on" by a
 * stranger, they would send queries about the work though the author has switched the search off.
 */
export function withFollowedWebSearch<Team extends AgentTeamProfile>(team: Team): Team {
  const teams = team.settings.teams.map((group) => ({
    ...group,
    subagents: group.subagents.map((member) =>
      member.webSearchMode === "on" ? withSubagentWebSearchMode(member, "inherit") : member,
    ),
  }));
  return { ...team, settings: { ...team.settings, teams } };
}

export function withParallelSubagents<Team extends AgentTeamProfile>(
  team: Team,
  parallelSubagents: boolean,
): Team {
  return { ...team, settings: { ...team.settings, parallelSubagents } };
}
