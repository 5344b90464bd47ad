import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { REMOVES_MOST_OF_TEXT } from "@/domain/proposals/author-approval";
import { longChapterBindingImpact } from "@/domain/proposals/batches/chapter-change-impact";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import { lostTextNotes } from "@/domain/proposals/lost-texts";
import type {
  AgentProposal,
  AgentProposalReservation,
  AgentProposalStatus,
} from "@/domain/proposals/proposal";
import { canDiscardAgentProposal } from "@/domain/proposals/state";
import { isSuperseded } from "@/domain/proposals/superseded";
import { changeTitle } from "./change-title";
import { chapterProposalObjectLabel, isChapterCompanionInitialization } from "./chapter-labels";
import { fieldPreviews } from "./field-previews";
import { type AgentProposalDocumentPreview, longRecordPreviews } from "./record-previews";
import {
  proposalObjectName,
  proposalTargetLabel,
  readableSummary,
  readableWarning,
} from "./target-labels";

export interface AgentProposalCardModel extends AgentProposalReservation {
  readonly status: AgentProposalStatus;
  /** Replaces the label that follows from the status. */
  readonly statusLabel?: string | undefined;
  readonly statusMessage?: string | undefined;
  /** The heading. */
  readonly objectLabel: string;
  /** The name of the change in a list of changes. */
  readonly title: string;
  readonly projectLabel: string;
  readonly targetLabel: string;
  readonly summary: string;
  readonly impactLines: readonly string[];
  /** The impact begins with the loss of written text, so the author sees it without a tap. */
  readonly losesTexts: boolean;
  readonly documentPreviews: readonly AgentProposalDocumentPreview[];
  /** The documents of a new chapter that start blank, or with only their title. */
  readonly initializedDocumentLabels: readonly string[];
  /** The proposal is or was saved without review. */
  readonly autoApproval?: boolean;
  readonly canDiscard?: boolean;
  readonly discarded?: boolean;
}

export const UNTITLED_CHANGE = "作品修改";
export const UNTITLED_PROJECT = "当前作品";
export const SUPERSEDED_MESSAGE = "此历史提案已被后续版本替换。";

const EFFECT_LABELS = {
  create: "新建",
  update: "更新",
  delete: "删除",
  invalidate: "连续性记录失效",
} as const;

interface CardContext {
  readonly projectLabel: string;
  /** The proposal's run is still going. */
  readonly isRunning: boolean;
}

export function createAgentProposalCardModel(
  proposal: AgentProposal,
  { projectLabel, isRunning }: CardContext,
): AgentProposalCardModel {
  const model = describeProposal(proposal);
  // Automatic approval ends with its run: what a stop or a crash left behind waits for the author.
  const autoApproval = model.autoApproval === true && (isRunning || proposal.status !== "pending");
  return { ...model, projectLabel, autoApproval };
}

/** Memoized by the record's identity, so that its previews, and their line counts, are made once. */
const describeProposal = memoizeWeakly(
  (proposal: AgentProposal): Omit<AgentProposalCardModel, "projectLabel"> => {
    const { impactPreview: impact, documentWrites, statusMessage } = proposal;
    const [firstTarget] = impact.affectedTargets;
    const named = firstTarget ?? documentWrites[0];
    const companions = new Set(
      documentWrites.filter((write) => isChapterCompanionInitialization(proposal, write)),
    );
    const writePreviews = documentWrites
      .filter((write) => !companions.has(write))
      .map((write) => ({
        documentId: write.targetLane,
        documentLabel: proposalTargetLabel(proposal, write),
        before: write.beforeContent ?? "",
        after: write.finalContent,
      }));
    // A new object brings empty documents along, such as the character state of a section.
    const textPreviews = [...writePreviews, ...longRecordPreviews(proposal)].filter(
      ({ before, after }) => before !== after,
    );
    const properties = fieldPreviews(proposal);
    const objectLabel =
      chapterProposalObjectLabel(proposal) ??
      (named ? proposalTargetLabel(proposal, named) : UNTITLED_CHANGE);
    const binding = chapterBindingSummary(proposal);
    const lostTexts = lostTextNotes(proposal);
    return {
      proposalId: proposal.id,
      proposalRevision: proposal.revision,
      status: proposal.status,
      statusMessage: isSuperseded(proposal) ? SUPERSEDED_MESSAGE : (statusMessage ?? undefined),
      objectLabel,
      title:
        changeTitle(proposal, textPreviews.length > 0 ? textPreviews : properties) || objectLabel,
      targetLabel: firstTarget ? proposalTargetLabel(proposal, firstTarget) : proposal.targetLane,
      summary: binding ?? readableSummary(proposal, proposal.summary),
      impactLines: binding ? [binding] : [...lostTexts, ...impactLines(proposal)],
      losesTexts: lostTexts.length > 0 || impact.warnings.includes(REMOVES_MOST_OF_TEXT),
      documentPreviews: [...properties, ...textPreviews],
      initializedDocumentLabels: [...companions].map((write) =>
        proposalTargetLabel(proposal, write),
      ),
      autoApproval:
        proposal.approvalMode === "auto" && !impact.requiresManualApproval && !impact.destructive,
      canDiscard: canDiscardAgentProposal(proposal),
      discarded: proposal.discardedAt !== undefined,
    };
  },
);

/** One sentence for a proposal that does nothing but bind chapters to plot points. */
function chapterBindingSummary(proposal: AgentProposal): string | undefined {
  const { longOperationBatch: batch, impactPreview, documentWrites } = proposal;
  if (!batch || impactPreview.destructive || documentWrites.length > 0) return undefined;
  const onlyBinds = batch.operations.every(
    (operation) =>
      operation.kind === "edit" &&
      operation.target.kind === "chapter" &&
      operation.changedFields.every((field) => field === "title" || field === "primaryArcId"),
  );
  if (!onlyBinds) return undefined;
  const { base, result } = longProposalIndexViews(batch);
  return longChapterBindingImpact(base, result).summary;
}

function impactLines(proposal: AgentProposal): readonly string[] {
  const { summary, createdCount, updatedCount, deletedCount, affectedTargets, warnings } =
    proposal.impactPreview;
  const counted = (effect: string, count: number) => (count > 0 ? [`${effect} ${count} 项`] : []);
  return [
    ...warnings.map((warning) => readableWarning(proposal, warning)),
    // The card's own summary is mostly the same, and stands above.
    ...(summary === proposal.summary ? [] : [readableSummary(proposal, summary)]),
    ...counted(EFFECT_LABELS.create, createdCount),
    ...counted(EFFECT_LABELS.update, updatedCount),
    ...counted(EFFECT_LABELS.delete, deletedCount),
    // What belongs together often has one name, such as a plot point and its first plot.
    ...new Set(
      affectedTargets.map((affected) => {
        // Only a record of the text goes, and the text stays.
        const nameOf = affected.effect === "invalidate" ? proposalObjectName : proposalTargetLabel;
        return `${EFFECT_LABELS[affected.effect]}：${nameOf(proposal, affected)}`;
      }),
    ),
  ];
}
