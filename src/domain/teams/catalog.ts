/*
 * Checks the stored catalog of agent teams and answers which team, and which of its members, serve
 * a type of work. The schema's own rule uses the same lookup as the readers, so an enabled id that
 * passes the check is one the lookup finds. Member lists and counts build on that lookup and turn
 * a missing catalog, type or team into an empty result. Nothing here keeps state: the functions
 * read the catalog they are given.
 */
import * as v from "valibot";
import { parse, type RecordOf, rules } from "@/domain/core/schema";
import { textStart } from "@/domain/core/text/cut-text";
import { WORKSPACE_TYPES, type WorkspaceType } from "@/domain/core/workspace-records";
import { defaultLibraryManagerSettings, libraryManagerSettingsSchema } from "./manager-settings";
import type { SubagentDefinition } from "./members";
import {
  AGENT_TEAM_PROFILE_NAME_MAX_LENGTH,
  type AgentTeamProfile,
  AgentTeamProfileIdSchema,
  AgentTeamProfileSchema,
  createAgentTeam,
  teamMembers,
} from "./profile";

/**
 * A missing key means that no team is enabled for that type of work. The object is strict, so a
 * key for another type is refused.
 */
const EnabledAgentTeamIdsSchema = v.strictObject({
  short: v.exactOptional(AgentTeamProfileIdSchema),
  script: v.exactOptional(AgentTeamProfileIdSchema),
  long: v.exactOptional(AgentTeamProfileIdSchema),
});

/** All teams, the one that is enabled for each type of work, and the built-in library managers. */
export const AgentTeamCatalogSnapshotSchema = v.pipe(
  v.strictObject({
    enabledTeamIds: EnabledAgentTeamIdsSchema,
    builtinSubagents: v.exactOptional(libraryManagerSettingsSchema, defaultLibraryManagerSettings),
    teams: v.pipe(v.array(AgentTeamProfileSchema), v.minLength(1)),
  }),
  rules((catalog, report) => {
    const ids = new Set<string>();
    const names = new Set<string>();
    // Ids are compared exactly but names without regard to case: "Draft" and "draft" clash as
    // names, while "a" and "A" are two ids. The issue lands on the later of two twins, because
    // each team is added only after its own check.
    catalog.teams.forEach(({ id, name }, place) => {
      if (ids.has(id)) report(["teams", place, "id"], `Duplicate agent team id: ${id}`);
      if (names.has(name.toLowerCase())) {
        report(["teams", place, "name"], `Duplicate agent team name: ${name}`);
      }
      ids.add(id);
      names.add(name.toLowerCase());
    });
    for (const type of WORKSPACE_TYPES) {
      // An unset type is fine and must be skipped first, since the lookup gives undefined for it
      // too. An id that belongs to a team of another type is also reported here.
      if (catalog.enabledTeamIds[type] !== undefined && !enabledAgentTeam(catalog, type)) {
        report(["enabledTeamIds", type], `Enabled ${type} agent team does not exist.`);
      }
    }
  }),
);
export type AgentTeamCatalogSnapshot = RecordOf<typeof AgentTeamCatalogSnapshotSchema>;

/**
 * Just the two fields the lookup reads, so the rule inside the schema can pass the catalog it is
 * checking without naming the type derived from that schema.
 */
interface TeamSelection {
  readonly enabledTeamIds: RecordOf<typeof EnabledAgentTeamIdsSchema>;
  readonly teams: readonly AgentTeamProfile[];
}

/**
 * One empty team for each type, none of them enabled. Parsing fills in the library manager
 * settings left out here.
 */
export function defaultAgentTeamCatalog(): AgentTeamCatalogSnapshot {
  return parse(AgentTeamCatalogSnapshotSchema, {
    enabledTeamIds: {},
    teams: [
      createAgentTeam("default-short", "短篇智能体团队", "short"),
      createAgentTeam("default-script", "剧本智能体团队", "script"),
      createAgentTeam("default-long", "长篇智能体团队", "long"),
    ],
  });
}

export function enabledAgentTeam(
  { enabledTeamIds, teams }: TeamSelection,
  type: WorkspaceType,
): AgentTeamProfile | undefined {
  // Both id and type must match. With no id enabled nothing matches, because every team has an id.
  return teams.find(
    ({ id, workspaceType }) => id === enabledTeamIds[type] && workspaceType === type,
  );
}

/** The members to whom the writing agent of a type of work can delegate. */
export function availableTeamMembers(
  catalog: AgentTeamCatalogSnapshot | null,
  type: WorkspaceType | null | undefined,
): readonly SubagentDefinition[] {
  const team = catalog && type && enabledAgentTeam(catalog, type);
  return team ? teamMembers(team).filter(({ enabled }) => enabled) : [];
}

export function availableTeamMemberCount(
  catalog: AgentTeamCatalogSnapshot | null,
  type: WorkspaceType | null | undefined,
): number {
  return availableTeamMembers(catalog, type).length;
}

/** The name itself, or the first of "name (2)", "name (3)"… that no team has in any letter case. */
export function availableAgentTeamName(
  teams: readonly Pick<AgentTeamProfile, "name">[],
  name: string,
): string {
  const taken = new Set(teams.map((team) => team.name.toLowerCase()));
  let candidate = name;
  // Each try starts again from the given name, so suffixes don't pile up as "name (2) (3)".
  for (let number = 2; taken.has(candidate.toLowerCase()); number += 1) {
    const suffix = ` (${number})`;
    // The name is cut to leave room for the suffix: with a limit of 80, " (2)" takes 4 and leaves
    // 76 for the name. Trimming the cut end avoids a double space before the bracket.
    candidate =
      textStart(name, AGENT_TEAM_PROFILE_NAME_MAX_LENGTH - suffix.length).trimEnd() + suffix;
  }
  return candidate;
}
