/*
 * Counts the characters of texts and words the counts as lines for a tool result. A read gets one
 * line for its text; a proposal gets a line per target, appended to its message. The targets come
 * from the proposal's document writes, joined by prepared writes to index records, or, for a
 * create that has neither, from the candidate index.
 */
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { isLongRecordTarget, longRecordContent } from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { WritingAgentToolName } from "./names";

/** A text whose length a tool result reports. */
export interface WritingContentCountTarget {
  readonly title: string;
  readonly id: string;
  readonly content: string;
}

/** UTF-16 units that are not white space. A pattern is much faster than a loop on the phone. */
export function countWritingContentCharacters(text: string): number {
  return text.replace(/\s+/g, "").length;
}

export function writingReadContentCountLine(text: string, truncated = false): string {
  const count = countWritingContentCharacters(text);
  // A cut-off text gets other wording, since its count covers just the part returned.
  return truncated
    ? `已返回内容字数：${count} 字（快照已截断，非全文字数）`
    : `当前字数：${count} 字`;
}

export function appendWritingContentCounts(
  text: string,
  targets: readonly WritingContentCountTarget[],
): string {
  const lines = targets.map(
    ({ title, id, content }) =>
      `${title}（文档标识=${id}）目标内容字数（本次提案）：${countWritingContentCharacters(content)} 字`,
  );
  return [text, ...lines].join("\n");
}

/** The id, with the document where the object has several. */
export function writingContentTargetId(target: WritingAgentTarget): string {
  // These kinds may carry a `document` too, but it is left out: worldbuilding gives `world_1`, a
  // chapter `chapter_1／body`.
  const hasOneText = target.kind === "worldbuilding" || target.kind === "draft";
  return "document" in target && !hasOneText ? `${target.id}／${target.document}` : target.id;
}

export function proposalContentTargets(
  writes: readonly AgentProposalDocumentWrite[],
): readonly WritingContentCountTarget[] {
  return writes.map(({ title, target, finalContent }) => ({
    title,
    id: writingContentTargetId(target),
    content: finalContent,
  }));
}

/** What a staged proposal wrote: its documents, and the texts that live in a novel's index. */
export function stagedProposalContentTargets(
  tool: WritingAgentToolName,
  { documentWrites, operations }: Pick<AgentProposal, "documentWrites" | "operations">,
  preparedWrites: readonly AgentProposalDocumentWrite[],
  longCandidate: LongWorkspaceIndex | undefined,
): readonly WritingContentCountTarget[] {
  if (tool === "propose_continuity_commit") return [];
  const lanes = new Set(documentWrites.map(({ targetLane }) => targetLane));
  // Adds only records whose lane has no document write, so a lane present in both lists is counted
  // from `documentWrites` alone.
  const recordWrites = preparedWrites.filter(
    ({ target, targetLane }) => isLongRecordTarget(target) && !lanes.has(targetLane),
  );
  const written = proposalContentTargets([...documentWrites, ...recordWrites]);
  // The fallback below serves a create with no writes to measure: the text of each new record is
  // then looked up in the candidate index by its target.
  if (written.length > 0 || tool !== "create" || !longCandidate) return written;
  return operations.flatMap((operation) => {
    if (operation.kind !== "create" || !isLongRecordTarget(operation.target)) return [];
    const { title, target } = operation;
    return [{ title, id: target.id, content: longRecordContent(longCandidate, target) }];
  });
}
