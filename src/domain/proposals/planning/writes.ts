import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";

/** The write that creates a file. */
export function newDocumentWrite<Target extends WritingAgentTarget>(
  target: Target,
  title: string,
  finalContent: string,
) {
  const targetLane = agentTargetLane(target);
  return { target, targetLane, title, baseRevision: null, beforeContent: null, finalContent };
}

/**
 * The lane under which writes to the same file meet. A book's character overview has two ids, one
 * used by the tools and one by the editor, and so two lanes.
 */
export function documentLane(target: WritingAgentTarget): string {
  const isBookOverview = target.workspaceType !== "long" && target.kind === "character_overview";
  return agentTargetLane(isBookOverview ? { ...target, id: "character_design" } : target);
}
