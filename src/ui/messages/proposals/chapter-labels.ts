/*
 * Labels chapters by looking up their cards in two views of the novel's index, before and after
 * the proposal's batch. Comparing the views also tells whether a chapter is new, which decides the
 * heading and which writes count as mere companions of a new chapter.
 */
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { byId } from "@/domain/core/lists/by-id";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import { CHAPTER_DOCUMENT_LABELS } from "@/domain/proposals/planning/long/locations";
import type { AgentProposal } from "@/domain/proposals/proposal";

/** Such as "第一章 · 正文"; nothing for a target that is no chapter of a novel. */
export function chapterProposalLabel(
  proposal: AgentProposal,
  target: WritingAgentTarget,
): string | undefined {
  if (target.kind !== "chapter") return undefined;
  // The result comes first so that a renamed chapter shows its new title; the base still finds a
  // chapter that the proposal deletes.
  const card =
    chapterCard(proposal, "result", target.id) ?? chapterCard(proposal, "base", target.id);
  return card && `${card.title} · ${CHAPTER_DOCUMENT_LABELS[target.document]}`;
}

/** The heading of a proposal whose first target is a chapter. */
export function chapterProposalObjectLabel(proposal: AgentProposal): string | undefined {
  const [first] = proposal.impactPreview.affectedTargets;
  if (first?.target.kind !== "chapter") return undefined;
  // If the effect says create but the base already has the card, the ordinary label is used.
  const created = first.effect === "create" && newChapterCard(proposal, first.target.id);
  return created ? `新建章卡 · ${created.title}` : chapterProposalLabel(proposal, first.target);
}

/** Whether a write only creates an empty document beside the card of a new chapter. */
export function isChapterCompanionInitialization(
  proposal: AgentProposal,
  { target, beforeContent, baseRevision, finalContent }: AgentProposalDocumentWrite,
): boolean {
  // Both nulls are required: a write with earlier content or a base revision changes an existing
  // document and must stay visible as a diff.
  if (target.kind !== "chapter" || beforeContent !== null || baseRevision !== null) return false;
  if (target.document === "card" || target.document === "world_reveals") return false;
  const card = newChapterCard(proposal, target.id);
  // The text must match exactly. For a chapter titled 雨夜, only an empty text or "# 雨夜" followed by
  // two line breaks passes; one more character makes it a normal preview.
  if (!card || (finalContent !== "" && finalContent !== `# ${card.title}\n\n`)) return false;
  return (proposal.longOperationBatch?.operations ?? []).some(
    (operation) =>
      operation.kind === "create" &&
      operation.target.kind === "chapter" &&
      operation.target.id === target.id,
  );
}

/**
 * New means present in the result and absent from the base, so an id in neither view gives
 * undefined.
 */
function newChapterCard(proposal: AgentProposal, id: string) {
  return chapterCard(proposal, "base", id) ? undefined : chapterCard(proposal, "result", id);
}

function chapterCard(
  { longOperationBatch: batch }: AgentProposal,
  view: "base" | "result",
  id: string,
) {
  // Without a batch there are no views to search, and each lookup gives undefined.
  return batch && byId(longProposalIndexViews(batch)[view].plot.chapterCards).get(id);
}
