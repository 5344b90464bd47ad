/*
 * Words the progress of a sync operation for the panel, both while it runs and after it ends. The
 * `pending` flag picks between two sets of texts: the running ones follow the phase and current
 * item, the resting ones follow the outcome and what `syncPresentation` still finds to do. Counts
 * and percentage are shown only when the phase makes them meaningful.
 */
import type { SyncProgress, SyncStatus } from "@/domain/sync/status";
import {
  firstSyncIssue,
  type SyncPresentation,
  syncPresentation,
  syncsConversations,
} from "./presentation";

interface Stage {
  readonly badge: string;
  readonly stage: string;
}

export interface SyncProgressPresentation extends Stage {
  /** False while the numbers mean nothing. */
  readonly determinate: boolean;
  readonly completed: number;
  readonly total: number;
  readonly percent: number;
  readonly count: string;
  readonly detail: string;
  readonly secondary: string;
}

const STAGES = {
  reading: { badge: "读取中", stage: "正在读取变化内容" },
  uploading: { badge: "上传中", stage: "正在上传本机修改" },
  downloading: { badge: "下载中", stage: "正在下载远端更新" },
} as const;

/** Where the running operation stands, or how the last one ended. */
export function syncProgressPresentation(
  status: SyncStatus,
  pending: boolean,
): SyncProgressPresentation {
  const { progress } = status;
  const { phase, total, title } = progress;
  const presentation = syncPresentation(status);
  // While running, only the transferring and applying phases have usable counts; at rest, only a
  // complete or partial end does. A failed or cancelled operation therefore shows "—" and an empty
  // bar.
  const hasCounted = pending ? isMoving(progress) : phase === "complete" || phase === "partial";
  const determinate = hasCounted && total > 0 && !firstSyncIssue(status);
  // Clamped so the bar can't overflow: 14 of 12 becomes 12, and 3 of 12 gives 25 percent. The
  // division below is reached only with a total above zero.
  const completed = limited(progress.completed, total);
  const item = pending ? progress.item : undefined;
  const unknownCount = pending ? "请稍候" : "—";
  // With a progress title, `detail` shows that title at rest and this line adds the overall one.
  // Without it, `detail` already falls back to the overall title, so a hint stands here instead of
  // a repeat.
  const restingLine = title ? presentation.title : "选择上传本机修改，或下载远端更新";
  return {
    ...(pending ? runningStage(progress) : restingStage(status, presentation)),
    determinate,
    completed,
    total,
    percent: determinate ? (completed / total) * 100 : 0,
    count: determinate ? `${completed} / ${total} 项` : unknownCount,
    detail: item ? `正在处理：${item.title}` : title || presentation.title,
    secondary: pending ? runningLine(progress) : restingLine,
  };
}

function isMoving({ phase }: SyncProgress): boolean {
  return phase === "transferring" || phase === "applying";
}

function limited(count: number, total: number): number {
  return Math.max(0, Math.min(count, total));
}

function runningStage({ phase, item }: SyncProgress): Stage {
  if (phase === "saving") return { badge: "准备中", stage: "正在准备本机内容" };
  if (phase === "checking") return { badge: "检查中", stage: "正在检查远端更新" };
  if (phase === "applying") return { badge: "写入中", stage: "正在写入本机内容" };
  if (phase !== "transferring") return { badge: "处理中", stage: "正在处理同步操作" };
  // A transfer whose current item is not known yet counts as reading.
  return STAGES[item?.step ?? "reading"];
}

/**
 * An open first-sync question outranks even a completed phase, since it needs an answer. The
 * phases that end an operation come next, and only after them does pending work decide the badge.
 */
function restingStage(status: SyncStatus, presentation: SyncPresentation): Stage {
  const { phase } = status.progress;
  const { uploads, downloads, adoptionKeys } = presentation;
  if (firstSyncIssue(status)) return { badge: "待确认", stage: "请确认首次同步内容" };
  if (phase === "failed") return { badge: "未完成", stage: "本次操作未完成" };
  if (phase === "cancelled") return { badge: "已取消", stage: "本次操作已取消" };
  if (phase === "partial") return { badge: "待处理", stage: "本次操作已结束" };
  if (phase === "complete") return { badge: "已完成", stage: "本次操作已完成" };
  if (!status.firstSyncConfirmed) return { badge: "待初始化", stage: "请先预览首次同步" };
  // Uses `adoptionKeys` rather than all problems: an issue that choosing a side can't settle does
  // not by itself lead to "待同步".
  if (uploads.length + downloads.length + adoptionKeys.length > 0) {
    return { badge: "待同步", stage: "等待手动同步" };
  }
  if (status.lastCheckedAt) {
    const subject = syncsConversations(status) ? "本机的作品与资料" : "本机";
    return { badge: "已对齐", stage: `${subject}与已检查的远端一致` };
  }
  return { badge: "待检查", stage: "等待检查远端更新" };
}

function runningLine(progress: SyncProgress): string {
  const { phase, filesCompleted = 0, filesTotal } = progress;
  // A missing or zero file total skips this line, so "0 / 0" never appears.
  if (isMoving(progress) && filesTotal) {
    return `当前作品文件 ${limited(filesCompleted, filesTotal)} / ${filesTotal}`;
  }
  return phase === "checking" ? "只检查其他设备已上传的变更记录" : "完成后显示本次同步结果";
}
