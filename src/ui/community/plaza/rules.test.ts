import { expect, test } from "vitest";
import { defaultAgentTeamCatalog } from "@/domain/teams/catalog";
import { installedPlazaVersions, teamInstallAction } from "./rules";

const LISTED = { id: "plaza-1", version: 3, status: "published", enabled: true } as const;

/** A catalog with one local copy of the listed team for each version. */
function catalogWith(versions: readonly number[]) {
  const catalog = defaultAgentTeamCatalog();
  const teams = catalog.teams.map((team, at) => {
    const version = versions[at];
    if (version === undefined) return team;
    const installedAt = "2026-01-01T00:00:00Z";
    return { ...team, marketplaceSource: { teamId: LISTED.id, version, installedAt } };
  });
  return { ...catalog, teams };
}

test.each([
  [[], {}, "安装", false],
  [[], { enabled: false }, "安装", true],
  [[2], {}, "安装 v3", false],
  [[2], { status: "pending" }, "安装 v3", true],
  [[3, 1], {}, "已安装", true],
  [[1, 4], {}, "已安装", true],
  [[3], { id: "another" }, "安装", false],
] as const)("with copies %j and %j, the button reads %s", (copies, changes, label, disabled) => {
  const versions = installedPlazaVersions(catalogWith(copies));
  const team = { ...LISTED, ...changes };
  expect(teamInstallAction(team, versions, false)).toEqual({ label, disabled });
  expect(teamInstallAction(team, versions, true)).toEqual({ label: "安装中…", disabled: true });
});
