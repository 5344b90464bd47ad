import type { WorkspaceGate } from "@/application/gate";
import type { Outcome } from "@/application/outcome";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import type { AgentTeamChange } from "@/domain/teams/catalog-changes";

/** One operation runs at a time; a second one is refused, not queued. */
export interface AgentTeamActions {
  loadAgentTeams(): Promise<Outcome>;
  changeAgentTeam(change: AgentTeamChange): Promise<Outcome>;
  importAgentTeamPackage(): Promise<Outcome<"imported" | "cancelled">>;
  exportAgentTeamPackage(teamId: string): Promise<Outcome>;
  createAgentTeamId(): string;
  createTeamMemberId(): string;
}

interface AgentTeamActionsOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly service: Pick<QuillmereService, "agentTeams">;
  createId(): string;
}

export function createAgentTeamActions({
  store: { set },
  gate,
  service: { agentTeams },
  createId,
}: AgentTeamActionsOptions): AgentTeamActions {
  return {
    loadAgentTeams: () =>
      gate.runTeamOperation(async () => set({ agentTeamCatalog: await agentTeams.load() })),

    changeAgentTeam: (change) =>
      gate.runTeamOperation(async () => set({ agentTeamCatalog: await agentTeams.change(change) })),

    importAgentTeamPackage: () =>
      gate.runTeamOperation(async () => {
        const agentTeamCatalog = await agentTeams.packages.importPackage();
        if (agentTeamCatalog === null) return "cancelled";
        set({ agentTeamCatalog, lastError: null });
        return "imported";
      }),

    exportAgentTeamPackage: (teamId) =>
      gate.runTeamOperation(() => agentTeams.packages.exportPackage(teamId)),

    createAgentTeamId: () => `team-${createId()}`,
    createTeamMemberId: () => `member-${createId()}`,
  };
}
