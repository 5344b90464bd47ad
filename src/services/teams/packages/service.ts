import { QuillmereError } from "@/domain/core/app-error";
import { type AgentTeamCatalogSnapshot, availableAgentTeamName } from "@/domain/teams/catalog";
import { withFollowedWebSearch } from "@/domain/teams/profile";
import type { FileAgentTeamRepository } from "@/storage/teams/repository";
import type { AgentTeamPackageFiles } from "./files";
import { agentTeamPackageName, createAgentTeamPackage, readAgentTeamPackage } from "./format";

export interface AgentTeamPackageOptions {
  readonly files: AgentTeamPackageFiles;
  /** The id of an imported team. */
  createId(): string;
  now(): string;
}

/** Carries one team to another device. Where it came from in the plaza stays behind. */
export class AgentTeamPackageService {
  constructor(
    private readonly repository: FileAgentTeamRepository,
    private readonly options: AgentTeamPackageOptions,
  ) {}

  /** Adds the team, not enabled, under a new id and a free name. Null when the author cancels. */
  async importPackage(): Promise<AgentTeamCatalogSnapshot | null> {
    const { files, createId } = this.options;
    const bytes = await files.pick();
    if (bytes === null) return null;
    const { marketplaceSource: _, ...team } = withFollowedWebSearch(readAgentTeamPackage(bytes));
    return this.repository.update((catalog) => {
      const name = availableAgentTeamName(catalog.teams, team.name);
      return { ...catalog, teams: [...catalog.teams, { ...team, id: createId(), name }] };
    });
  }

  async exportPackage(teamId: string): Promise<void> {
    const { files, now } = this.options;
    const stored = (await this.repository.load()).teams.find(({ id }) => id === teamId);
    if (!stored) throw new QuillmereError("configuration", "智能体团队不存在或已被删除。");
    const { marketplaceSource: _, ...team } = stored;
    await files.save(agentTeamPackageName(team.name), createAgentTeamPackage(team, now()));
  }
}
