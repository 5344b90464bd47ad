import type { AgentTeamCatalogSnapshot } from "@/domain/teams/catalog";

export interface AgentTeamState {
  /** Null until the first load has succeeded. */
  readonly agentTeamCatalog: AgentTeamCatalogSnapshot | null;
}

export const EMPTY_AGENT_TEAM_STATE: AgentTeamState = { agentTeamCatalog: null };
