import { isRecord } from "@/domain/core/is-record";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import type { AgentProposalOperation } from "@/domain/proposals/changes";
import { equalBusinessValue } from "@/domain/proposals/planning/merge/equality";
import { type AgentProposal, isActiveProposalStatus } from "@/domain/proposals/proposal";

export type Creation = Extract<AgentProposalOperation, { readonly kind: "create" }>;

export interface MissingCreation {
  readonly creation: Creation;
  /** What became of its proposal. */
  readonly state: "waiting" | "rejected" | "undone";
}

/** What a proposal builds on that an earlier one of its run would create, or would have created. */
export function missingCreation(
  proposal: AgentProposal,
  others: readonly AgentProposal[],
): MissingCreation | undefined {
  const { operations, documentWrites, bookOperationBatch: book } = proposal;
  const long = proposal.longOperationBatch && longProposalIndexViews(proposal.longOperationBatch);
  const changed = changedParts(
    book?.baseManifest ?? long?.base,
    book?.resultManifest ?? long?.result,
  );
  const targets = documentWrites.map(({ target }) => target);
  const mentions = JSON.stringify([operations, targets, changed]);
  for (const { runId, createdAt, operations: earlier, ...decided } of others) {
    const state = stateOf(decided);
    if (runId !== proposal.runId || createdAt >= proposal.createdAt || !state) continue;
    const creation = earlier
      .filter((operation) => operation.kind === "create")
      .find(({ target }) => mentions.includes(`"${target.id}"`));
    if (creation) return { creation, state };
  }
  return undefined;
}

/** Nothing for one whose objects are there, unless the author has deleted them since. */
function stateOf({ status, discardedAt }: Pick<AgentProposal, "status" | "discardedAt">) {
  if (isActiveProposalStatus(status)) return "waiting";
  if (status === "rejected") return "rejected";
  return discardedAt === undefined ? undefined : "undone";
}

function changedParts(before: unknown, after: unknown): readonly unknown[] {
  if (equalBusinessValue(before, after)) return [];
  if (Array.isArray(before) && Array.isArray(after)) {
    return after.filter((entry) => !before.some((former) => equalBusinessValue(former, entry)));
  }
  if (!isRecord(before) || !isRecord(after)) return [after];
  return Object.keys(after).flatMap((field) => changedParts(before[field], after[field]));
}
