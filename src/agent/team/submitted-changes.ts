/*
 * Collects what one child has submitted, sorted into saved and waiting, and adds both lists to its
 * outcome if it ends in an error. The calling agent then learns what already stands and what still
 * needs the user. Changes have to be added before the outcome passes through, because the text is
 * made from the sets at that moment.
 */
import { isAutoApproval } from "@/agent/writing/prompts/approval";
import type { AgentApprovalMode } from "@/domain/agent/run-request";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import { cutText } from "@/domain/core/text/cut-text";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { changedTitle, changeSubject, proposalSettlement } from "@/domain/proposals/settlements";
import type { SubagentOutcome } from "@/domain/teams/subagent-call";

const LIST_MAX_LENGTH = 2000;

/** What one child has submitted. Its failure takes none of it back, and none must be paid for twice. */
export class SubmittedChanges {
  /**
   * Holds display texts, not ids, so changes with the same title and summary are listed once.
   */
  private readonly saved = new Set<string>();
  private readonly waiting = new Set<string>();

  add(proposal: AgentProposal, approvalMode: AgentApprovalMode): void {
    // Automatic approval is not enough to count as saved: a proposal that requires manual approval
    // still waits.
    const waits = !isAutoApproval(approvalMode) || proposal.impactPreview.requiresManualApproval;
    (waits ? this.waiting : this.saved).add(subject(changedTitle(proposal), proposal.summary));
  }

  addToLibrary({ status, mutation: { title, summary } }: LibraryProposal): void {
    // A library proposal with another status enters neither list.
    if (status === "accepted") this.saved.add(subject(title, summary));
    if (status === "pending") this.waiting.add(subject(title, summary));
  }

  /** For the calling agent. The author has the cards. */
  toldIn(outcome: SubagentOutcome): SubagentOutcome {
    // Completed, aborted and skipped outcomes come back unchanged, and so does an error with
    // nothing submitted before it.
    if (outcome.status !== "error" || this.saved.size + this.waiting.size === 0) return outcome;
    const summary = [
      outcome.summary,
      "它在失败之前提交的修改仍然有效，不要重做：先读取现状，只补还缺的部分。",
      ...listed("已提交自动保存", this.saved),
      ...listed("等待用户确认，尚未生效", this.waiting),
    ].join("\n");
    return { ...outcome, summary };
  }
}

function subject(title: string | undefined, summary: string): string {
  return changeSubject(proposalSettlement({ title, summary, status: "saved" }));
}

function listed(label: string, changes: ReadonlySet<string>): string[] {
  // The limit applies to each list by itself, so many saved changes do not crowd out the waiting
  // ones. An empty set adds no line.
  return changes.size > 0 ? [`${label}：${cutText([...changes].join("；"), LIST_MAX_LENGTH)}`] : [];
}
