import { mergeChange } from "@/domain/core/text/merge/change";
import {
  isLongCandidate,
  storedWork,
  type WorkCandidate,
  withProposal,
  writesTo,
  writtenText,
} from "@/domain/proposals/candidate";
import { documentLane, operationTargets } from "@/domain/proposals/changes";
import { type AgentProposal, isActiveProposalStatus } from "@/domain/proposals/proposal";
import { mergeNewerBookValues, mergeNewerLongValues } from "./newer-values";
import { currentBookProposalBatch, currentLongProposalBatch } from "./rebase";

/**
 * The waiting proposal without which a later one of its run collides with the work: the later one
 * changes what this one has yet to write. `current` is the later one based on the texts of today.
 */
export function earlierChange(
  proposal: AgentProposal,
  current: AgentProposal,
  stored: WorkCandidate["stored"],
  others: readonly AgentProposal[],
): AgentProposal | undefined {
  const lanes = lanesOf(proposal);
  const earlier = others
    .filter(
      (one) =>
        one.runId === proposal.runId &&
        one.createdAt < proposal.createdAt &&
        isActiveProposalStatus(one.status) &&
        [...lanesOf(one)].some((lane) => lanes.has(lane)),
    )
    .sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1));
  let work = storedWork(stored);
  return earlier.find((one) => {
    work = withProposal(work, one) ?? work;
    return !collidesWith(work, proposal, current);
  });
}

const lanesOf = ({ operations }: AgentProposal): ReadonlySet<string> =>
  new Set(operations.flatMap(operationTargets).map(documentLane));

function collidesWith(work: WorkCandidate, proposal: AgentProposal, current: AgentProposal) {
  if (!withProposal(work, proposal) || valuesCollide(work, proposal)) return true;
  const today = new Map(
    current.documentWrites.map((write) => [documentLane(write.target), write.beforeContent]),
  );
  return proposal.documentWrites.some(({ target, beforeContent, finalContent }) => {
    const writes = writesTo(target, work.proposals);
    if (writes === "deleted") return true;
    const text = writtenText(today.get(documentLane(target)) ?? null, writes);
    return mergeChange(beforeContent ?? "", finalContent, text).collides;
  });
}

function valuesCollide(work: WorkCandidate, proposal: AgentProposal): boolean {
  const { bookOperationBatch: book, longOperationBatch: long } = proposal;
  if (isLongCandidate(work)) {
    if (!long) return false;
    const batch = currentLongProposalBatch(long, work.structure, long.createdAt);
    return mergeNewerLongValues(long, batch).collides;
  }
  if (!book) return false;
  const batch = currentBookProposalBatch(book, work.structure, book.createdAt);
  return mergeNewerBookValues(book, batch).collides;
}
