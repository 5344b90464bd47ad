import type { ReactNode } from "react";

/** One reviewable change under a reply, whatever made it. */
export interface ConversationApproval {
  /** Unique within the message. */
  readonly id: string;
  readonly createdAt: string;
  readonly title?: string;
  /** Absent when the texts are not on this device. */
  readonly change?: FileChange;
  /** Absent while the details are not loaded. */
  readonly statusLabel?: string;
  /** The tool calls that produced the change. */
  readonly toolCallIds: readonly string[];
  readonly render: (options?: { readonly embedded?: boolean }) => ReactNode;
}

/** What one proposal contributes to the change summary. */
export interface FileChange {
  readonly fileIds: readonly string[];
  readonly previews: readonly TextChange[];
  /** The author has to decide or to confirm again. */
  readonly needsAction: boolean;
  readonly tone: ChangeTone;
}

export interface TextChange {
  readonly before: string;
  readonly after: string;
}

/** Named after the theme colour in which it is shown. */
export type ChangeTone = "muted" | "success" | "danger" | "info";

/** The values of `statusLabel`. A card words its own status differently. */
export const REVIEW_LABELS = {
  pending: "待审阅",
  accepting: "正在保存",
  applied: "已保存",
  rejected: "已拒绝",
  conflict: "内容已变化",
  error: "保存失败",
  discarded: "已撤销",
  superseded: "已替换",
} as const;

/** The `statusLabel` of a change whose library was deleted, so that its outcome is unknown. */
export const LIBRARY_GONE_LABEL = "资料库已不可用";

const PENDING_ELSEWHERE = "上待审核";

export function pendingElsewhereLabel(device: string): string {
  return `在${device}${PENDING_ELSEWHERE}`;
}

export function isPendingElsewhere(statusLabel: string): boolean {
  return statusLabel.endsWith(PENDING_ELSEWHERE);
}

/** Oldest first. Of entries with one id, the last is kept. */
export function orderedApprovals(
  approvals: readonly ConversationApproval[],
): readonly ConversationApproval[] {
  return [...new Map(approvals.map((approval) => [approval.id, approval])).values()].sort(
    (one, other) =>
      Number(one.createdAt > other.createdAt) - Number(one.createdAt < other.createdAt),
  );
}
