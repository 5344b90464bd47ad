import type { SubagentDefinition } from "@/domain/teams/members";
import type { ModelChoice } from "@/domain/teams/model-choice";
import type { AgentTeamMarketplaceSettings } from "./records";

export function agentTeamMemberCount(settings: AgentTeamMarketplaceSettings): number {
  return membersOf(settings).length;
}

/** How many members and draw evaluators have a model of their own, which sharing removes. */
export function agentTeamCustomModelCount(settings: AgentTeamMarketplaceSettings): number {
  return membersOf(settings)
    .flatMap((member) => [member.modelMode, member.draw?.evaluator.modelMode])
    .filter((mode) => mode === "custom").length;
}

/** A model's id means nothing on another device, so shared teams use their parent agent's model. */
export function withInheritedSubagentModels<Settings extends AgentTeamMarketplaceSettings>(
  settings: Settings,
): Settings {
  const teams = settings.teams.map((team) => ({
    ...team,
    subagents: team.subagents.map(inheritMember),
  }));
  return { ...settings, teams };
}

function inheritMember(member: SubagentDefinition): SubagentDefinition {
  const { draw } = member;
  return {
    ...inheritModel(member),
    ...(draw && { draw: { ...draw, evaluator: inheritModel(draw.evaluator) } }),
  };
}

function inheritModel<Choice extends ModelChoice>(choice: Choice) {
  if (choice.modelMode !== "custom") return choice;
  const { modelId: _id, thinkingLevel: _level, temperature: _temperature, ...rest } = choice;
  return { ...rest, modelMode: "inherit" as const };
}

function membersOf({ teams }: AgentTeamMarketplaceSettings): readonly SubagentDefinition[] {
  return teams.flatMap(({ subagents }) => subagents);
}
