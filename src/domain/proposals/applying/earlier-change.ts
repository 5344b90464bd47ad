/*
 * Finds, among the older waiting proposals of a run, the one that clears the way for a later
 * proposal. Those that share a lane with it are laid over the stored work one after another,
 * oldest first, and after each step the later proposal is tried against the result. A trial covers
 * document texts and structure values alike.
 */
import { mergeChange } from "@/domain/core/text/merge/change";
import { anyCollision, type Collision, NO_COLLISION } from "@/domain/core/text/merge/collision";
import {
  isLongCandidate,
  storedWork,
  type WorkCandidate,
  withProposal,
  writesTo,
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
  // Grows during the search, so each proposal is tried on top of the older ones. One that doesn't
  // fit leaves the work as it was.
  let work = storedWork(stored);
  // Taken before any proposal is added: the weaker test below is open only to a proposal that
  // would replace something, or has no place, in the work as stored.
  const hasPlace = !collisionWith(work, proposal, current).replaces;
  return earlier.find((one) => {
    work = withProposal(work, one) ?? work;
    const { collides, replaces } = collisionWith(work, proposal, current);
    // The author may have typed beside both.
    return !collides || (!hasPlace && !replaces);
  });
}

const lanesOf = ({ operations }: AgentProposal): ReadonlySet<string> =>
  new Set(operations.flatMap(operationTargets).map(documentLane));

const NO_PLACE: Collision = { collides: true, replaces: true };

function collisionWith(
  work: WorkCandidate,
  proposal: AgentProposal,
  current: AgentProposal,
): Collision {
  if (!withProposal(work, proposal)) return NO_PLACE;
  const today = new Map(
    current.documentWrites.map((write) => [documentLane(write.target), write.beforeContent]),
  );
  const texts = proposal.documentWrites.map(({ target, beforeContent, finalContent }) => {
    const writes = writesTo(target, work.proposals);
    if (writes === "deleted") return NO_PLACE;
    // Replays the waiting writes on today's text. If that reads A, a waiting write turns A into B
    // and the proposal turns B into C, this yields B, just what the proposal expects. Without that
    // write, its change would meet A.
    const text = writes.reduce(
      (before, write) => mergeChange(write.beforeContent ?? "", write.finalContent, before).text,
      today.get(documentLane(target)) ?? "",
    );
    return mergeChange(beforeContent ?? "", finalContent, text);
  });
  return anyCollision([...texts, valuesCollision(work, proposal)]);
}

function valuesCollision(work: WorkCandidate, proposal: AgentProposal): Collision {
  const { bookOperationBatch: book, longOperationBatch: long } = proposal;
  if (isLongCandidate(work)) {
    if (!long) return NO_COLLISION;
    // Only the collision is read from the result, so the batch's own creation time will do here.
    const batch = currentLongProposalBatch(long, work.structure, long.createdAt);
    return mergeNewerLongValues(long, batch);
  }
  if (!book) return NO_COLLISION;
  const batch = currentBookProposalBatch(book, work.structure, book.createdAt);
  return mergeNewerBookValues(book, batch);
}
