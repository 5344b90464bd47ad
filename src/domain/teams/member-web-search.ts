import type { SubagentDefinition, SubagentWebSearchMode } from "./members";

/** Whether a member may search the web in a run whose parent agent may or may not. */
export function subagentWebSearchAllowed(
  mode: SubagentWebSearchMode | undefined,
  parentMay: boolean,
): boolean {
  return mode === "on" || (mode !== "off" && parentMay);
}

/** Whether some member searches the web even when the parent agent doesn't. */
export function subagentsNeedWebSearch(members: readonly SubagentDefinition[] = []): boolean {
  return members.some(
    ({ webSearchMode, enabled, agentMode }) =>
      webSearchMode === "on" && enabled && agentMode !== "pure-bare",
  );
}

/** The stored form of a mode: "inherit" is stored as absent. */
export function savedSubagentWebSearchMode(
  mode: SubagentWebSearchMode | undefined,
): "on" | "off" | undefined {
  return mode === "inherit" ? undefined : mode;
}

export function withSubagentWebSearchMode(
  { webSearchMode: _former, ...member }: SubagentDefinition,
  mode: SubagentWebSearchMode | undefined,
): SubagentDefinition {
  const saved = savedSubagentWebSearchMode(mode);
  return saved === undefined ? member : { ...member, webSearchMode: saved };
}
