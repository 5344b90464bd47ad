import { bookDocumentBody } from "@/domain/agent/reads/book";
import { storedWork, type WorkCandidate, withProposal, withProposals } from "./candidate";
import { type AgentProposalDocumentWrite, documentLane } from "./changes";
import { chapterTarget } from "./planning/long/targets";
import type { AgentProposal } from "./proposal";

// Under automatic approval, some changes wait for the author all the same. Deletions say so in their
// own impact; here are the two reasons that no kind of work knows by itself.

/** A letter or a digit, but not the Korean fillers: they count as letters, and nobody sees them. */
const READABLE = /(?![\u115F\u1160\u3164\uFFA0])[\p{L}\p{N}]/u;
const ALL_READABLE = new RegExp(READABLE, "gu");

/** In letters. */
const CHAPTER_LENGTH = 1000;

/** The reason on the card; the agent reads it too. */
export const REMOVES_MOST_OF_TEXT = "原有的文字大部分会被删去，确认后才会保存。";

/** Whether nothing to read is left of a text. */
export function leavesNothingToRead(before: string, after: string): boolean {
  return READABLE.test(before) && !READABLE.test(after);
}

/** Whether most of a long text is gone. A model may have put “（原文不变）” in the place of a chapter. */
export function leavesLittleToRead(before: string, after: string): boolean {
  const length = readableLength(before);
  return length >= CHAPTER_LENGTH && readableLength(after) < length / 3;
}

const readableLength = (text: string) => text.match(ALL_READABLE)?.length ?? 0;

export function removesMostOfText({
  target,
  beforeContent,
  finalContent,
}: Pick<AgentProposalDocumentWrite, "target" | "beforeContent" | "finalContent">) {
  const body = (text: string) => bookDocumentBody(target, text);
  // A model that sends back the heading alone leaves out the line feeds of a generated one.
  const result = body(`${finalContent.trim()}\n\n`);
  if (beforeContent === null) return false;
  const before = body(beforeContent);
  // What an agent notes down beside a chapter may well be replaced, and a continuity commit would have to
  // wait for it.
  const isChapter = "document" in target && target.document === "body";
  return leavesNothingToRead(before, result) || (isChapter && leavesLittleToRead(before, result));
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
