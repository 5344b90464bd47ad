import type { AgentProposal } from "./proposal";

/**
 * The stored mark of a proposal that a later one of the same reply has replaced. Its status is the same
 * as after the author's rejection.
 */
const MARK = "已由同轮后续 generation ";

export function supersededBy(
  replacementId: string,
): Pick<AgentProposal, "status" | "statusMessage"> {
  return { status: "rejected", statusMessage: `${MARK}${replacementId} 替换。` };
}

export function isSuperseded({ statusMessage }: Pick<AgentProposal, "statusMessage">): boolean {
  return statusMessage?.startsWith(MARK) === true;
}
