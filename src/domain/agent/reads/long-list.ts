/*
 * Turns a list request into one text by handing the scope id to the renderer of its stage.
 */
import type { AgentListResult, ToolIntentOf } from "@/domain/agent/workspace-port";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { continuityScopeLines, draftScopeLines } from "./lists/chapters";
import { plotScopeLines } from "./lists/plot";
import { characterScopeLines, worldbuildingScopeLines } from "./lists/settings";

/**
 * The keys are the stage names of the intent, such as plot_design; headers and advice use the
 * shorter names of the renderers, such as plot.
 */
const SCOPE_LINES = {
  worldbuilding: worldbuildingScopeLines,
  character_design: characterScopeLines,
  plot_design: plotScopeLines,
  draft: draftScopeLines,
  continuity_ledger: continuityScopeLines,
} as const;

/** Lists one container of a novel. For any other id it fails, telling the model what to call. */
export function renderLongList(
  index: LongWorkspaceIndex,
  { stage, scopeId }: Pick<ToolIntentOf<"list">, "stage" | "scopeId">,
): AgentListResult {
  // An id that cannot be listed makes the renderer throw, so no partial result is returned.
  const lines = SCOPE_LINES[stage](index, scopeId);
  return {
    content: lines.join("\n"),
    complete: true,
    itemCount: lines.filter((line) => line.startsWith("- ")).length,
    diagnostics: [],
  };
}
