import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  type AgentTeamCatalogSnapshot,
  availableTeamMembers,
  enabledAgentTeam,
} from "@/domain/teams/catalog";
import { type AgentTeamChange, applyAgentTeamChange } from "@/domain/teams/catalog-changes";
import { subagentCustomModelIds } from "@/domain/teams/members";
import { assertTeamModelsFit, type ResolvedAgentTeam } from "@/domain/teams/resolved-team";
import type { FileAgentTeamRepository } from "@/storage/teams/repository";
import type { AgentTeamAuthoringService } from "./authoring";
import type { AgentTeamPackageService } from "./packages/service";

/** The one entry point to the agent teams. */
export class AgentTeamService {
  constructor(
    private readonly repository: FileAgentTeamRepository,
    /** The selectable models. */
    private readonly loadModels: () => Promise<readonly CustomModelConfig[]>,
    readonly packages: AgentTeamPackageService,
    readonly authoring: AgentTeamAuthoringService,
  ) {}

  load(): Promise<AgentTeamCatalogSnapshot> {
    return this.repository.load();
  }

  change(change: AgentTeamChange): Promise<AgentTeamCatalogSnapshot> {
    return this.repository.update((catalog) => applyAgentTeamChange(catalog, change));
  }

  /** The team of a run in team mode. It has no members when no team is enabled. */
  async resolve(type: WorkspaceType): Promise<ResolvedAgentTeam> {
    const catalog = await this.repository.load();
    const definitions = availableTeamMembers(catalog, type);
    const team = {
      definitions,
      models: subagentCustomModelIds(definitions).length > 0 ? await this.loadModels() : [],
      parallel: enabledAgentTeam(catalog, type)?.settings.parallelSubagents ?? false,
    };
    assertTeamModelsFit(team);
    return team;
  }
}
