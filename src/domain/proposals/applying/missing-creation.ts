import { isRecord } from "@/domain/core/is-record";
import { grouped } from "@/domain/core/lists/grouped";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import { storedWork, type WorkCandidate, withProposals } from "@/domain/proposals/candidate";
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
  const mentions = mentionsIn(proposal);
  for (const earlier of others) {
    const state = stateOf(earlier);
    if (earlier.runId !== proposal.runId || earlier.createdAt >= proposal.createdAt) continue;
    const creation = creationsOf(earlier).find(({ target }) => mentions.includes(`"${target.id}"`));
    if (creation && state) return { creation, state };
  }
  return undefined;
}

/**
 * The last waiting proposal that would have nothing to be written into, were the work left as it is
 * in `without`: without what another proposal creates. No other one needs it, so it can be rejected.
 */
export function strandedProposal(
  creating: AgentProposal,
  without: WorkCandidate["stored"],
  waiting: readonly AgentProposal[],
): AgentProposal | undefined {
  const oldestFirst = waiting.toSorted((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt));
  for (const ofRun of grouped(oldestFirst, ({ runId }) => runId).values()) {
    const naming = namingCreations(creating, ofRun);
    if (naming.length === 0) continue;
    // Some only name it as a neighbour that was numbered anew, so they are tried.
    const { proposals } = withProposals(storedWork(without), ofRun);
    const stranded = naming.findLast((one) => !proposals.includes(one));
    if (stranded) return stranded;
  }
  return undefined;
}

/** Those that name what a proposal creates, or what one of them creates. */
function namingCreations(
  creating: AgentProposal,
  oldestFirst: readonly AgentProposal[],
): readonly AgentProposal[] {
  const ids = creationsOf(creating).map(({ target }) => `"${target.id}"`);
  return oldestFirst.filter((one) => {
    if (one.operations.every(({ kind }) => kind === "delete")) return false;
    const mentions = mentionsIn(one);
    const isNaming = ids.some((id) => mentions.includes(id));
    if (isNaming) ids.push(...creationsOf(one).map(({ target }) => `"${target.id}"`));
    return isNaming;
  });
}

/** All that a proposal names: its targets, and what it changes in the structure. */
function mentionsIn(proposal: AgentProposal): string {
  const { operations, documentWrites, bookOperationBatch: book } = proposal;
  const long = proposal.longOperationBatch && longProposalIndexViews(proposal.longOperationBatch);
  const changed = changedParts(
    book?.baseManifest ?? long?.base,
    book?.resultManifest ?? long?.result,
  );
  return JSON.stringify([operations, documentWrites.map(({ target }) => target), changed]);
}

export function creationsOf({ operations }: AgentProposal): readonly Creation[] {
  return operations.filter((operation) => operation.kind === "create");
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
