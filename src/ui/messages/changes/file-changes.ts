import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { agentLineDiff } from "@/domain/core/text/line-diff";
import {
  type ChangeTone,
  type ConversationApproval,
  isPendingElsewhere,
  LIBRARY_GONE_LABEL,
  REVIEW_LABELS,
  type TextChange,
} from "./approval";

export interface LineCounts {
  readonly additions: number;
  readonly deletions: number;
}

export interface FileChangeRow extends LineCounts {
  readonly key: string;
  readonly approval: ConversationApproval;
  readonly needsAction: boolean;
}

export interface FileChangeSummary extends LineCounts {
  readonly rows: readonly FileChangeRow[];
  readonly fileCount: number;
  /** How many rows need the author. */
  readonly pending: number;
  readonly tone: ChangeTone;
  readonly status: string;
}

const LABELS_NEEDING_ACTION = new Set<string | undefined>([
  REVIEW_LABELS.pending,
  REVIEW_LABELS.conflict,
  REVIEW_LABELS.error,
]);

export function conversationFileChanges(
  approvals: readonly ConversationApproval[],
): FileChangeSummary {
  const rows = approvals.map((approval) => ({
    key: approval.id,
    approval,
    ...total(approval.change?.previews.map(lineCounts) ?? []),
    needsAction: approval.change?.needsAction ?? LABELS_NEEDING_ACTION.has(approval.statusLabel),
  }));
  const pending = rows.filter(({ needsAction }) => needsAction).length;
  const { tone, status } = reviewState(approvals, pending);
  return {
    rows,
    fileCount: new Set(approvals.flatMap(({ change }) => change?.fileIds ?? [])).size,
    ...total(rows),
    pending,
    tone: approvals.some(({ change }) => change?.tone === "danger") ? "danger" : tone,
    status,
  };
}

function reviewState(
  approvals: readonly ConversationApproval[],
  pending: number,
): Pick<FileChangeSummary, "tone" | "status"> {
  if (pending > 0) return { tone: "info", status: `${pending} 项待审阅` };
  if (approvals.some(({ change }) => change?.tone === "info")) {
    return { tone: "info", status: "正在保存" };
  }
  const labels = approvals.map(({ statusLabel = "" }) => statusLabel);
  const elsewhere = labels.find(isPendingElsewhere);
  if (elsewhere) return { tone: "muted", status: elsewhere };
  if (labels.includes("")) return { tone: "muted", status: "详情待加载" };
  if (labels.length > 0 && labels.every((label) => label === LIBRARY_GONE_LABEL)) {
    return { tone: "muted", status: LIBRARY_GONE_LABEL };
  }
  const count = (state: string) => labels.filter((label) => label === state).length;
  const [saved, undone] = [count(REVIEW_LABELS.applied), count(REVIEW_LABELS.discarded)];
  if (saved === labels.length) return { tone: "success", status: "全部已保存" };
  if (saved === 0 && undone > 0) return { tone: "muted", status: `已撤销 ${undone} 项` };
  return { tone: "muted", status: `已保存 ${saved} 项 · 其余已处理` };
}

/**
 * Memoized by the preview's identity: the summary is built again whenever a decision starts or ends
 * and whenever its row scrolls into view, and one diff may fill a table of 250,000 cells.
 */
const lineCounts = memoizeWeakly(({ before, after }: TextChange): LineCounts => {
  const { additions, deletions } = agentLineDiff(before, after);
  return { additions, deletions };
});

function total(counts: readonly LineCounts[]): LineCounts {
  return {
    additions: counts.reduce((sum, { additions }) => sum + additions, 0),
    deletions: counts.reduce((sum, { deletions }) => sum + deletions, 0),
  };
}

export function describeLineCounts({ additions, deletions }: LineCounts): string {
  return `新增 ${additions} 行，删除 ${deletions} 行`;
}
