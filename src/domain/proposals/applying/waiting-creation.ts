import { isRecord } from "@/domain/core/is-record";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import type { AgentProposalOperation } from "@/domain/proposals/changes";
import { equalBusinessValue } from "@/domain/proposals/planning/merge/equality";
import { type AgentProposal, isActiveProposalStatus } from "@/domain/proposals/proposal";

export type Creation = Extract<AgentProposalOperation, { readonly kind: "create" }>;

/** What a proposal builds on that an earlier one of its run would create, and still waits to. */
export function waitingCreation(
  proposal: AgentProposal,
  others: readonly AgentProposal[],
): Creation | undefined {
  const { operations, documentWrites, bookOperationBatch: book } = proposal;
  const long = proposal.longOperationBatch && longProposalIndexViews(proposal.longOperationBatch);
  const changed = changedParts(
    book?.baseManifest ?? long?.base,
    book?.resultManifest ?? long?.result,
  );
  const targets = documentWrites.map(({ target }) => target);
  const mentions = JSON.stringify([operations, targets, changed]);
  return others
    .filter(
      ({ id, runId, status, createdAt }) =>
        id !== proposal.id &&
        runId === proposal.runId &&
        createdAt < proposal.createdAt &&
        isActiveProposalStatus(status),
    )
    .flatMap((earlier) => earlier.operations)
    .filter((operation) => operation.kind === "create")
    .find(({ target }) => mentions.includes(`"${target.id}"`));
}

function changedParts(before: unknown, after: unknown): readonly unknown[] {
  if (equalBusinessValue(before, after)) return [];
  if (Array.isArray(before) && Array.isArray(after)) {
    return after.filter((entry) => !before.some((former) => equalBusinessValue(former, entry)));
  }
  if (!isRecord(before) || !isRecord(after)) return [after];
  return Object.keys(after).flatMap((field) => changedParts(before[field], after[field]));
}
