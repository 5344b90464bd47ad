import type { AgentTool } from "@/agent/loop/tool";
import { markingRefusals } from "@/agent/toolkit/refusals";
import { tellingOfReplies } from "@/agent/toolkit/reply-starts";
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
    arriving: new Set(),
  };
  const writeTools = workspace.readOnly ? [] : WRITE_TOOLS.map((build) => build(scope));
  const tools = [...READ_TOOLS.map((build) => build(scope)), ...writeTools.map(markingRefusals)];
  return tellingOfReplies(
    tools.map((tool) => tellingOfFailedChanges(tool, scope)),
    () => scope.arriving.clear(),
  );
}
