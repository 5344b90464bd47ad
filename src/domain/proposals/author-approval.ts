import { bookDocumentBody } from "@/domain/agent/reads/book";
import { storedWork, type WorkCandidate, withProposal, withProposals } from "./candidate";
import { type AgentProposalDocumentWrite, documentLane } from "./changes";
import { chapterTarget } from "./planning/long/targets";
import type { AgentProposal } from "./proposal";

// Under automatic approval, some changes wait for the author all the same. Deletions say so in their
// own impact; here are the two reasons that no kind of work knows by itself.

/** A letter or a digit, but not the Korean fillers: they count as letters, and nobody sees them. */
const READABLE = /(?![\u115F\u1160\u3164\uFFA0])[\p{L}\p{N}]/u;

/** Whether nothing to read is left of a text. */
export function leavesNothingToRead(before: string, after: string): boolean {
  return READABLE.test(before) && !READABLE.test(after);
}

export function emptiesText({
  target,
  beforeContent,
  finalContent,
}: Pick<AgentProposalDocumentWrite, "target" | "beforeContent" | "finalContent">) {
  const body = (text: string) => bookDocumentBody(target, text);
  // A model that sends back the heading alone leaves out the line feeds of a generated one.
  const result = `${finalContent.trim()}\n\n`;
  return beforeContent !== null && leavesNothingToRead(body(beforeContent), body(result));
}

/**
 * Whether a new proposal can't be accepted before another of the run that waits for the author, or
 * continues the text of such a one.
 */
export function buildsOnWaitingProposal(proposal: AgentProposal, work: WorkCandidate): boolean {
  const isWaiting = ({ impactPreview }: AgentProposal) => impactPreview.requiresManualApproval;
  const writtenLanes = new Set(work.proposals.filter(isWaiting).flatMap(editedLanes));
  if (writtenLanes.size === 0) return false;
  if (editedLanes(proposal).some((lane) => writtenLanes.has(lane))) return true;
  const others = work.proposals.filter((earlier) => !isWaiting(earlier));
  return !withProposal(withProposals(storedWork(work.stored), others), proposal);
}

/** Of the texts and records that a proposal changes, or vouches for in the ledger. */
export function editedLanes({ operations, documentWrites }: AgentProposal): readonly string[] {
  const targets = operations.flatMap((operation) =>
    operation.kind === "continuity-commit"
      ? operation.chapterIds.map((id) => chapterTarget(id, "body"))
      : [operation.target],
  );
  return [...documentWrites.map(({ target }) => target), ...targets].map(documentLane);
}
