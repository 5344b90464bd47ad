/*
 * Applies one change to a snapshot of the agent teams and returns the resulting snapshot, without
 * altering the given one. A new team goes to the end of the list, while other changes first find
 * their team by id. Renaming and saving share one path, which puts the new team in the old one's
 * place. A change that isn't allowed throws, so there is no partial result.
 */
import { QuillmereError } from "@/domain/core/app-error";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { AgentTeamCatalogSnapshot } from "./catalog";
import { type AgentTeamProfile, createAgentTeam, teamMembers } from "./profile";

export type AgentTeamChange =
  | {
      readonly type: "create";
      readonly id: string;
      readonly name: string;
      readonly workspaceType: WorkspaceType;
    }
  | { readonly type: "rename"; readonly teamId: string; readonly name: string }
  | { readonly type: "delete"; readonly teamId: string }
  | { readonly type: "enable"; readonly teamId: string; readonly enabled: boolean }
  | { readonly type: "save"; readonly team: AgentTeamProfile };

/** The result has yet to pass the catalog's schema, which trims its names. */
export function applyAgentTeamChange(
  catalog: AgentTeamCatalogSnapshot,
  change: AgentTeamChange,
): AgentTeamCatalogSnapshot {
  if (change.type === "create") {
    const team = createAgentTeam(change.id, change.name, change.workspaceType);
    return withTeams(catalog, [...catalog.teams, team]);
  }
  // A save is matched by the id inside its team. It can therefore neither change an id nor add a
  // team.
  const teamId = change.type === "save" ? change.team.id : change.teamId;
  const stored = catalog.teams.find(({ id }) => id === teamId);
  if (!stored) throw new QuillmereError("configuration", "智能体团队已不存在，请刷新。");
  switch (change.type) {
    case "enable":
      return change.enabled ? enable(catalog, stored) : disable(catalog, stored);
    case "delete":
      return remove(catalog, stored);
    case "rename":
      return replace(catalog, stored, { ...stored, name: change.name });
    case "save":
      return replace(catalog, stored, change.team);
  }
}

/**
 * There is one entry for each type of work, so this also replaces the team that was enabled for
 * it.
 */
function enable(catalog: AgentTeamCatalogSnapshot, { id, workspaceType }: AgentTeamProfile) {
  return { ...catalog, enabledTeamIds: { ...catalog.enabledTeamIds, [workspaceType]: id } };
}

function disable(catalog: AgentTeamCatalogSnapshot, { id, workspaceType }: AgentTeamProfile) {
  const { [workspaceType]: enabledId, ...others } = catalog.enabledTeamIds;
  // Another team may be the enabled one. With "a" enabled, disabling "default-short" returns the
  // catalog as it is.
  return enabledId === id ? { ...catalog, enabledTeamIds: others } : catalog;
}

function remove(catalog: AgentTeamCatalogSnapshot, team: AgentTeamProfile) {
  // Counts teams of all types, so a type of work can lose its last team while another type still
  // has one.
  if (catalog.teams.length === 1) {
    throw new QuillmereError("configuration", "至少保留一个智能体团队。");
  }
  // Disabling comes along with the removal, so that no entry names a team that is gone. `team` has
  // to be the object from the list, since it is compared by identity.
  return { ...disable(catalog, team), teams: catalog.teams.filter((other) => other !== team) };
}

function replace(
  catalog: AgentTeamCatalogSnapshot,
  stored: AgentTeamProfile,
  team: AgentTeamProfile,
) {
  // `enabledTeamIds` is keyed by type. An enabled team that changed its type would stay under the
  // old one, which the schema refuses.
  if (team.workspaceType !== stored.workspaceType) {
    throw new QuillmereError("configuration", "不能更改已有团队的作品类型。");
  }
  assertUniqueNames(teamMembers(team), "团队中已有同名成员，请换一个名称。");
  return withTeams(
    catalog,
    catalog.teams.map((other) => (other === stored ? team : other)),
  );
}

function withTeams(catalog: AgentTeamCatalogSnapshot, teams: readonly AgentTeamProfile[]) {
  assertUniqueNames(teams, "已有同名的智能体团队，请换一个名称。");
  return { ...catalog, teams };
}

/** The schema refuses these too, but its failure tells the author that the data is unreadable. */
function assertUniqueNames(named: readonly { readonly name: string }[], refusal: string): void {
  // Trimmed because the schema trims only afterwards: " CREW" and "Crew" both become "crew", so
  // the set is smaller than the list.
  const names = new Set(named.map(({ name }) => name.trim().toLowerCase()));
  if (names.size < named.length) throw new QuillmereError("configuration", refusal);
}
