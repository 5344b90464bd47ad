/*
 * Decides what a plaza team's install button says and whether it can be pressed. The local catalog
 * is first reduced to a map from plaza id to installed version, and teamInstallAction then
 * compares a team's version with that map. A null catalog gives an empty map, so every team then
 * counts as not installed.
 */
import type { MarketplaceSort } from "@/domain/community/fields";
import type { AgentTeamMarketplaceSummary } from "@/domain/community/plaza/records";
import type { AgentTeamCatalogSnapshot } from "@/domain/teams/catalog";
import type { Labels } from "@/ui/community/labels";

export const TEAM_PLAZA_PAGE_SIZE = 24;

export const teamPlazaSortLabels: Labels<MarketplaceSort> = {
  latest: "最新发布",
  popular: "综合热门",
  downloads: "下载最多",
  likes: "点赞最多",
};

/** The highest installed version, by the team's id on the plaza. */
export type InstalledVersions = ReadonlyMap<string, number>;

export interface TeamInstallAction {
  readonly label: string;
  readonly disabled: boolean;
}

type Team = Pick<AgentTeamMarketplaceSummary, "id" | "version" | "status" | "enabled">;

export function installedPlazaVersions(
  catalog: AgentTeamCatalogSnapshot | null,
): InstalledVersions {
  const versions = new Map<string, number>();
  for (const { marketplaceSource: source } of catalog?.teams ?? []) {
    if (!source) continue;
    // Several local teams may come from one plaza team. Copies at versions 2 and 3 leave 3 in the
    // map, whatever their order.
    versions.set(source.teamId, Math.max(source.version, versions.get(source.teamId) ?? 0));
  }
  return versions;
}

export function isListedTeam({ status, enabled }: Team): boolean {
  return status === "published" && enabled;
}

export function teamInstallAction(
  team: Team,
  versions: InstalledVersions,
  isInstalling: boolean,
): TeamInstallAction {
  if (isInstalling) return { label: "安装中…", disabled: true };
  const installed = versions.get(team.id);
  // Undefined means no copy is installed. Only a published and enabled team can be installed or
  // updated.
  if (installed === undefined) return { label: "安装", disabled: !isListedTeam(team) };
  // With version 3 installed, a plaza version 3 reads as installed, while version 4 falls through
  // and offers v4.
  if (installed >= team.version) return { label: "已安装", disabled: true };
  return { label: `安装 v${team.version}`, disabled: !isListedTeam(team) };
}
