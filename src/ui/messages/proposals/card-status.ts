/*
 * Turns a proposal's status into what a card shows: a chip label, a tone, a live-region mode and a
 * footer text. Two tables keyed by status hold the defaults, and fields of the card model can
 * override the label and the message. Tone and live mode follow from the status alone, so a card
 * with a replaced label keeps the colour of its status.
 */
import { type AgentProposalStatus, isActiveProposalStatus } from "@/domain/proposals/proposal";
import { type ChangeTone, REVIEW_LABELS } from "@/ui/messages/changes/approval";
import { type AgentProposalCardModel, SUPERSEDED_MESSAGE } from "./card-model";

interface StatusPresentation {
  readonly label: string;
  readonly tone: ChangeTone;
  readonly liveMode: "polite" | "assertive";
}

const PRESENTATIONS: Record<AgentProposalStatus, StatusPresentation> = {
  pending: { label: "待审阅", tone: "info", liveMode: "polite" },
  accepting: { label: "正在应用", tone: "info", liveMode: "polite" },
  applied: { label: "已接受", tone: "success", liveMode: "polite" },
  rejected: { label: "已拒绝", tone: "muted", liveMode: "polite" },
  conflict: { label: "内容已变化", tone: "danger", liveMode: "assertive" },
  error: { label: "应用失败", tone: "danger", liveMode: "assertive" },
};

const DEFAULT_MESSAGES: Partial<Record<AgentProposalStatus, string>> = {
  pending: "接受后将应用到目标内容并自动保存到本机。",
  accepting: "正在校验并保存到原提案目标。",
  conflict: "目标已变化，请检查新差异后重试。",
  error: "保存未完成，可在恢复后重试。",
};

export function agentProposalStatusPresentation(status: AgentProposalStatus): StatusPresentation {
  return PRESENTATIONS[status];
}

export function agentProposalShowsReviewDetails(status: AgentProposalStatus): boolean {
  return isActiveProposalStatus(status);
}

/** `busy` is true while a decision on the proposal is in flight. */
export function cardStatusLabel(model: AgentProposalCardModel, busy: boolean): string {
  const { status, statusLabel, statusMessage, discarded, autoApproval } = model;
  if (statusLabel) return statusLabel;
  // The first match wins, so a discarded proposal reads 已撤销 even while busy, and an applied one
  // reads 正在保存 while busy.
  if (discarded) return "已撤销";
  if (busy) return "正在保存";
  // The superseded case is recognised by its message text, so the model has to carry the shared
  // constant unchanged.
  if (statusMessage === SUPERSEDED_MESSAGE) return REVIEW_LABELS.superseded;
  if (autoApproval && status === "pending") return "等待自动保存";
  if (autoApproval && status === "applied") return "已自动保存";
  return PRESENTATIONS[status].label;
}

/** Nothing when the card has no footer. */
export function cardFooterMessage({ status, statusMessage }: AgentProposalCardModel) {
  // A rejected proposal has no default message, so its footer appears only when it brings its own.
  return status === "applied" ? undefined : (statusMessage ?? DEFAULT_MESSAGES[status]);
}
