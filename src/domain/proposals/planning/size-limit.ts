import { MAX_PROPOSAL_CHANGES } from "@/domain/proposals/changes";

/** Refuses a change that no proposal can hold, in words that tell the agent what to do. */
export function assertFitsProposal(targetCount: number): void {
  if (targetCount <= MAX_PROPOSAL_CHANGES) return;
  throw new Error(
    `本次修改涉及 ${targetCount} 个对象，超过单个提案 ${MAX_PROPOSAL_CHANGES} 个的上限；请拆分为多次较小的修改。`,
  );
}
