/*
 * Lists the changes still awaiting the user's decision, so that the model neither resubmits them
 * nor expects to read them.
 */
import type { PendingAgentProposalSummary } from "@/domain/agent/runtime-context";

const MAX_LINES = 40;

export function renderPendingProposals(pending: readonly PendingAgentProposalSummary[]): string {
  return renderPendingChanges(
    pending,
    ({ id, revision, targetLane, summary }) => `${id}@${revision}｜${targetLane}｜${summary}`,
  );
}

/** The changes that still wait for the author. Empty when there are none. */
export function renderPendingChanges<Change extends { readonly createdAt: string }>(
  pending: readonly Change[],
  describe: (change: Change) => string,
): string {
  if (pending.length === 0) return "";
  // Oldest first lets the slice below keep the newest 40: with 45 pending, the 5 oldest become one
  // count line. toSorted copies, so the caller's array keeps its order.
  const oldestFirst = pending.toSorted((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt));
  const shown = oldestFirst.slice(-MAX_LINES);
  const omittedCount = pending.length - shown.length;
  return [
    "以下修改还在等用户决定，read 和目录都不包含它们。不要重复提交；要在它们的基础上修改，请用户先接受。",
    ...(omittedCount > 0 ? [`- 另有 ${omittedCount} 项更早的未决提案未列出`] : []),
    ...shown.map((change) => `- ${describe(change)}`),
  ].join("\n");
}
