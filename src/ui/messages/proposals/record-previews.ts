import { longRecordMetadata } from "@/domain/agent/reads/long";
import { agentTargetLane } from "@/domain/agent/targets";
import {
  isLongRecordTarget,
  type LongRecordTarget,
  longRecordContent,
} from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import { withObjectNames } from "@/domain/proposals/object-names";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { longTargetLabel } from "./target-labels";

/** One document or index record, before and after a proposal. */
export interface AgentProposalDocumentPreview {
  /** The target's lane, which is unique within a proposal. */
  readonly documentId: string;
  readonly documentLabel: string;
  readonly before: string;
  readonly after: string;
}

/** The changed objects of a novel that have no file, such as volumes and plot points. */
export function longRecordPreviews(
  proposal: AgentProposal,
): readonly AgentProposalDocumentPreview[] {
  const batch = proposal.longOperationBatch;
  if (!batch) return [];
  const { base, result } = longProposalIndexViews(batch);
  return batch.operations.flatMap((operation) => {
    if (operation.kind === "continuity-commit") return [];
    const { kind, target } = operation;
    if (!isLongRecordTarget(target)) return [];
    try {
      return {
        documentId: agentTargetLane(target),
        documentLabel: longTargetLabel(proposal, target),
        before: kind === "create" ? "" : recordText(base, target),
        after: kind === "delete" ? "" : recordText(result, target),
      };
    } catch {
      // The stored fragment lacks the record. This runs while rendering, where a throw would blank
      // the whole conversation, so the card goes without this preview.
      return [];
    }
  });
}

function recordText(index: LongWorkspaceIndex, target: LongRecordTarget): string {
  const metadata = longRecordMetadata(index, target).map((line) => withObjectNames(line, index));
  return [...metadata, "", longRecordContent(index, target)].join("\n");
}
