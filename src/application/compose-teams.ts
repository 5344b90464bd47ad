import { createSubagentAuthoringRunner } from "@/agent/team/authoring/runner";
import { isSelectableModel } from "@/domain/models/settings";
import type { Platform } from "@/platform/platform";
import { AgentTeamAuthoringService } from "@/services/teams/authoring";
import { PlatformAgentTeamPackageFiles } from "@/services/teams/packages/files";
import { AgentTeamPackageService } from "@/services/teams/packages/service";
import { AgentTeamService } from "@/services/teams/service";
import type { ModelAccess } from "./compose-models";
import type { AppStorage } from "./compose-storage";

export function composeTeams(
  platform: Platform,
  { agentTeams: teams, libraryManagement: libraries, legacy, files }: AppStorage,
  { keys, modelUsage: usage }: ModelAccess,
): AgentTeamService {
  const loadTeamModels = async () =>
    (await legacy.readModelSettings()).models.filter(isSelectableModel);
  const packages = new AgentTeamPackageService(teams, {
    files: new PlatformAgentTeamPackageFiles(platform),
    createId: () => `team-${platform.random.uuid()}`,
    now: files.now,
  });
  const authoring = new AgentTeamAuthoringService({
    teams,
    libraries,
    runner: createSubagentAuthoringRunner({ keys, platform, usage }),
    loadModels: loadTeamModels,
  });
  return new AgentTeamService(teams, loadTeamModels, packages, authoring);
}
