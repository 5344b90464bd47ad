import { isChangingTool } from "@/domain/agent/tools/names";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import { resultsOfRuns } from "@/domain/conversation/run-results";
import { type NextPrompt, unfinishedTurns } from "@/domain/conversation/turns";
import { textStart } from "@/domain/core/text/cut-text";
import type { AgentProposal, AgentProposalStatus } from "./proposal";
import { isSuperseded } from "./superseded";

const PROPOSAL_SETTLEMENT_MAX_ITEMS = 40;
const PROPOSAL_SETTLEMENT_TEXT_MAX_LENGTH = 300;
export const PROPOSAL_SETTLEMENTS_HEADING = "【上一轮修改的处理结果】";

const PROPOSAL_SETTLEMENT_STATUS_TEXT = {
  saved: "已保存",
  discarded: "已撤销，已恢复修改前内容",
  rejected: "用户已拒绝，未写入",
  conflict: "版本冲突，未写入",
  failed: "保存失败，未写入",
  refused: "全部没有成功，作品没有改动",
} as const;
export type ProposalSettlementStatus = keyof typeof PROPOSAL_SETTLEMENT_STATUS_TEXT;

export interface ProposalSettlementItem {
  readonly title: string;
  readonly status: ProposalSettlementStatus;
  readonly summary?: string;
  readonly detail?: string;
}

/** What became of the runs before a prompt, as far as the history doesn't tell the model. */
export interface ProposalSettlementReport {
  /** The proposals that were settled since the last prompt. */
  readonly items: readonly ProposalSettlementItem[];
  readonly omittedCount?: number;
  readonly unfinishedPrompts?: readonly string[];
  /** The end of what was answered to them. */
  readonly unfinishedReplyEnd?: string;
  /** What subagents have handed over and the author has answered, and no message holds. */
  readonly results?: readonly string[];
}

export interface SettlementCandidate {
  readonly toolCallIds: readonly string[];
  readonly settledAt: string | undefined;
  /** Null for a proposal that is not to be reported. */
  readonly settlement: ProposalSettlementItem | null;
}

export type SettlementCandidates = (message: ChatMessage) => readonly SettlementCandidate[];

export function collectProposalSettlements(
  messages: readonly ChatMessage[],
  candidatesOf: SettlementCandidates,
  next: NextPrompt,
): ProposalSettlementReport | undefined {
  const lastPrompt = messages.findLast(({ role }) => role === "user");
  const threshold = lastPrompt ? timeOf(lastPrompt.createdAt) : Number.NEGATIVE_INFINITY;
  const settled = messages
    .filter(({ role }) => role === "assistant")
    .flatMap((message) => candidatesOf(message))
    .flatMap(({ settlement, settledAt }) =>
      settlement && timeOf(settledAt) > threshold ? [settlement] : [],
    );
  const all = [...settled, ...refusedChanges(messages.at(-1))];
  const { prompts, replies, replyEnd, answer } = unfinishedTurns(messages, next);
  const runs = answer ? [sinceLastChange(answer, candidatesOf(answer)), ...replies] : replies;
  const room = next.maxLength - [...prompts, replyEnd].join("").length;
  const results = resultsOfRuns(runs, room);
  if (all.length + prompts.length + results.length === 0 && replyEnd === "") return undefined;
  const items = all.slice(0, PROPOSAL_SETTLEMENT_MAX_ITEMS);
  const omittedCount = all.length - items.length;
  return {
    items,
    ...(omittedCount > 0 && { omittedCount }),
    ...(prompts.length > 0 && { unfinishedPrompts: prompts }),
    ...(replyEnd !== "" && { unfinishedReplyEnd: replyEnd }),
    ...(results.length > 0 && { results }),
  };
}

/**
 * What a run was given before its last change that is in the text stands there, as does what its members
 * wrote themselves.
 */
function sinceLastChange(
  reply: ChatMessage,
  candidates: readonly SettlementCandidate[],
): ChatMessage {
  const { agentEvents = [] } = reply;
  const callIds = candidates.filter(mayBeInText).flatMap(({ toolCallIds }) => toolCallIds);
  // A proposal holds the ids of a subagent's calls with a prefix.
  const isWritten = (step: AgentProcessEvent | SubagentActivity) =>
    step.type === "tool-end" &&
    isChangingTool(step.toolName) &&
    callIds.some((id) => `:${id}`.endsWith(`:${step.toolCallId}`));
  const writers = new Set(
    agentEvents.flatMap((event) =>
      event.type === "subagent" && isWritten(event.activity) ? event.childId : [],
    ),
  );
  const given = agentEvents
    .slice(agentEvents.findLastIndex(isWritten) + 1)
    .filter((event) => event.type !== "subagent" || !writers.has(event.childId));
  return { ...reply, agentEvents: given };
}

function mayBeInText({ settlement }: SettlementCandidate): boolean {
  return settlement === null || settlement.status === "saved";
}

/** A reply may claim changes of which none was accepted by a tool. */
function refusedChanges(reply: ChatMessage | undefined): readonly ProposalSettlementItem[] {
  const { agentEvents = [], proposalIds = [], libraryProposalRefs = [] } = reply ?? {};
  if (proposalIds.length + libraryProposalRefs.length > 0) return [];
  const last = agentEvents
    .map((event) => (event.type === "subagent" ? event.activity : event))
    .findLast((step) => step.type === "tool-end" && isChangingTool(step.toolName));
  if (last?.type !== "tool-end") return [];
  const statusMessage = last.resultSummary;
  return [
    proposalSettlement({ title: "上一轮的修改", summary: "", status: "refused", statusMessage }),
  ];
}

const SETTLEMENT_OF: Partial<
  Record<AgentProposalStatus | LibraryProposal["status"], ProposalSettlementStatus>
> = {
  applied: "saved",
  accepted: "saved",
  rejected: "rejected",
  conflict: "conflict",
  error: "failed",
};

export function agentProposalSettlementCandidates(
  proposalsById: Readonly<Record<string, AgentProposal>>,
): SettlementCandidates {
  return ({ proposalIds }) =>
    proposalIds
      .flatMap((id) => proposalsById[id] ?? [])
      .map((proposal) => {
        const { discardedAt, appliedAt, decidedAt } = proposal;
        const settledAt = discardedAt ?? appliedAt ?? decidedAt ?? undefined;
        const settlement = isSuperseded(proposal) ? null : settlementOf(proposal);
        return { toolCallIds: proposal.toolCallIds, settledAt, settlement };
      });
}

/** The same for the proposals of a library's agent. */
export function libraryProposalSettlementCandidates(
  proposals: readonly LibraryProposal[],
): SettlementCandidates {
  const byId = new Map(proposals.map((proposal) => [proposal.id, proposal]));
  return ({ proposalIds }) =>
    proposalIds
      .flatMap((id) => byId.get(id) ?? [])
      .map(({ mutation: { title, summary }, statusMessage, ...proposal }) => {
        const status = proposal.discardedAt ? "discarded" : SETTLEMENT_OF[proposal.status];
        return {
          toolCallIds: proposal.toolCallIds,
          settledAt: proposal.updatedAt,
          settlement: status ? proposalSettlement({ title, summary, status, statusMessage }) : null,
        };
      });
}

function settlementOf(proposal: AgentProposal): ProposalSettlementItem | null {
  const { discardedAt, summary, statusMessage } = proposal;
  const status = discardedAt ? "discarded" : SETTLEMENT_OF[proposal.status];
  const title = changedTitle(proposal);
  return status ? proposalSettlement({ title, summary, status, statusMessage }) : null;
}

export function changedTitle({ documentWrites, impactPreview }: AgentProposal): string | undefined {
  return (documentWrites[0] ?? impactPreview.affectedTargets[0])?.title;
}

const REVIEW_NOTE = /[，,]?\s*等待用户审阅。?$/;

export function proposalSettlement(proposal: {
  readonly title?: string | undefined;
  readonly summary: string;
  readonly status: ProposalSettlementStatus;
  readonly statusMessage?: string | null | undefined;
}): ProposalSettlementItem {
  const { status } = proposal;
  const fit = (text: string) => textStart(text.trim(), PROPOSAL_SETTLEMENT_TEXT_MAX_LENGTH);
  const title = fit(proposal.title ?? "") || "未命名修改";
  const summary = fit(proposal.summary.replace(REVIEW_NOTE, ""));
  const hasDetail = status === "conflict" || status === "failed" || status === "refused";
  const detail = hasDetail ? fit(proposal.statusMessage ?? "") : "";
  return {
    title,
    status,
    ...(summary !== "" && summary !== title && { summary }),
    ...(detail !== "" && { detail }),
  };
}

export function renderProposalSettlements(report: ProposalSettlementReport | undefined): string {
  if (!report) return "";
  return [renderUnfinishedPrompts(report), renderResults(report), renderItems(report)]
    .filter(Boolean)
    .join("\n");
}

function renderUnfinishedPrompts({
  unfinishedPrompts = [],
  unfinishedReplyEnd,
}: ProposalSettlementReport): string {
  if (unfinishedPrompts.length === 0 && !unfinishedReplyEnd) return "";
  return [
    "【中断的请求】",
    unfinishedPrompts.length > 0
      ? "用户的以下请求在完成之前中断了，不在对话历史里。用户说“继续”时指的就是它；已经完成的部分以处理结果和当前内容为准："
      : "用户上一次发送当前请求时，运行在完成之前中断了。",
    ...unfinishedPrompts.map((prompt) => `- ${prompt}`),
    ...(unfinishedReplyEnd
      ? [
          "当时的回复没有写完，用户看得到已经写出的部分。要接着写时从它的结尾继续，不要重复。它的结尾是：",
          unfinishedReplyEnd,
        ]
      : []),
  ].join("\n");
}

function renderResults({ results = [] }: ProposalSettlementReport): string {
  if (results.length === 0) return "";
  return [
    "【之前各轮已经得到的结果】",
    "以下是子智能体交回的内容和用户对提问的回答，不在对话历史里，也可能还没有写进作品。需要时直接使用，不要重新委派或再问一遍：",
    ...results,
  ].join("\n");
}

function renderItems(report: ProposalSettlementReport): string {
  if (report.items.length === 0) return "";
  return [
    PROPOSAL_SETTLEMENTS_HEADING,
    "以下是 App 回报的提案落盘结果，以此为准：",
    ...report.items.map(settlementLine),
    ...(report.omittedCount ? [`- 另有 ${report.omittedCount} 项结果未列出`] : []),
    "已保存的不要重复提交；被拒绝的不要原样重提，除非用户再次要求；冲突或失败的如仍需要，先重新读取最新内容再提交。",
  ].join("\n");
}

/** For a run that goes on: what it was told is being saved, and was not. */
export function renderFailedSaves(failed: readonly AgentProposal[]): string {
  const items = failed.flatMap((proposal) => settlementOf(proposal) ?? []);
  if (items.length === 0) return "";
  return [
    "【自动保存没有成功】",
    ...items.map(settlementLine),
    "作品里没有以上修改，不要说成已经保存。如仍需要，先重新读取最新内容再提交。",
  ].join("\n");
}

function settlementLine(item: ProposalSettlementItem): string {
  const { status, detail } = item;
  return `- ${changeSubject(item)}：${PROPOSAL_SETTLEMENT_STATUS_TEXT[status]}${detail ? `。${detail}` : ""}`;
}

export function changeSubject({ title, summary }: ProposalSettlementItem): string {
  return summary ? `《${title}》（${summary}）` : `《${title}》`;
}

function timeOf(timestamp: string | undefined): number {
  return Date.parse(timestamp ?? "") || 0;
}
