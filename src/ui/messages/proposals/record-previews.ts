import { longRecordMetadata } from "@/domain/agent/reads/long";
import { agentTargetLane } from "@/domain/agent/targets";
import { LONG_FORESHADOWING_BEAT_TYPE_LABELS } from "@/domain/novels/foreshadowing";
import {
  isLongRecordTarget,
  type LongRecordTarget,
  longRecordContent,
} from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import {
  LONG_DISCLOSURE_LEVEL_LABELS,
  LONG_EVENT_CONNECTION_LABELS,
  LONG_NARRATIVE_MODE_LABELS,
} from "@/domain/novels/plot";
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

/** In place of the names by which the model edits them. The others tell what the record belongs to. */
const FIELD_LABELS: Readonly<Record<string, string>> = {
  title: "标题",
  time_label: "时间",
  location: "地点",
  character_ids: "人物",
  chapter_card_id: "章节",
  source_event_id: "起点",
  target_event_id: "终点",
  truth_event_id: "真相",
  type: "类型",
  mode: "方式",
  disclosure: "披露程度",
  planned_span: "计划跨度",
  planned_scope: "计划范围",
};

const VALUE_LABELS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  type: { ...LONG_EVENT_CONNECTION_LABELS, ...LONG_FORESHADOWING_BEAT_TYPE_LABELS },
  mode: LONG_NARRATIVE_MODE_LABELS,
  disclosure: LONG_DISCLOSURE_LEVEL_LABELS,
  planned_span: { local: "剧情点内", within_volume: "卷内", cross_volume: "跨卷" },
};

function recordText(index: LongWorkspaceIndex, target: LongRecordTarget): string {
  const metadata = longRecordMetadata(index, target).map((line) => {
    const [field = ""] = line.split(": ", 1);
    const value = line.slice(field.length + 2);
    const text = VALUE_LABELS[field]?.[value] ?? withObjectNames(value, index);
    return `${FIELD_LABELS[field] ?? "所属"}：${text}`;
  });
  return [...metadata, "", longRecordContent(index, target)].join("\n");
}
