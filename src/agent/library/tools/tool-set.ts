import type { AgentTool } from "@/agent/loop/tool";
import { libraryAllowedStageIds } from "@/domain/catalog/library/stages";
import { buildCreateTool } from "./create";
import { buildEditTool } from "./edit";
import { buildEditOverviewTool } from "./edit-overview";
import { tellingOfFailedChanges } from "./failed-changes";
import { buildListTool } from "./list";
import { buildLoadSkillTool } from "./load-skill";
import { buildReadTool } from "./read";
import type { LibraryToolSpec, ToolScope } from "./scope";
import { buildSearchTool } from "./search";
import { createLibraryToolState } from "./state";

const READ_TOOLS = [buildListTool, buildReadTool, buildSearchTool, buildLoadSkillTool];
const WRITE_TOOLS = [buildCreateTool, buildEditTool, buildEditOverviewTool];

/** The tools of one run. They work on a copy of the library in memory and touch no file. */
export function buildLibraryAgentTools(spec: LibraryToolSpec): readonly AgentTool[] {
  const { workspace, profile, sharedState } = spec;
  if (profile.domain !== workspace.domain) {
    throw new Error("Library agent profile domain does not match the workspace snapshot.");
  }
  const state = sharedState ?? createLibraryToolState(workspace);
  const allowedStages = libraryAllowedStageIds(workspace.domain, workspace.kind);
  const usedStages = state.entries.map(({ stageId }) => stageId);
  const scope: ToolScope = {
    ...spec,
    ...state,
    allowedStages,
    filterStages: [...new Set([...allowedStages, ...usedStages])],
    seen: new Set(),
  };
  const builders = workspace.readOnly ? READ_TOOLS : [...READ_TOOLS, ...WRITE_TOOLS];
  return builders.map((build) => tellingOfFailedChanges(build(scope), scope));
}
