import {
  AUTO_APPROVE_PROPOSAL_SUBMITTED,
  isAutoApproval,
  PROPOSAL_WAITS_FOR_AUTHOR,
} from "@/agent/writing/prompts/approval";
import { renderLongReadResponse } from "@/domain/agent/reads/long";
import type { AgentApprovalMode } from "@/domain/agent/run-request";
import {
  appendWritingContentCounts,
  type WritingContentCountTarget,
} from "@/domain/agent/tools/content-counts";
import type { WritingAgentToolResult } from "@/domain/agent/tools/results";
import type { AgentListResult } from "@/domain/agent/workspace-port";
import { lostTextNotes } from "@/domain/proposals/lost-texts";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { ViewedText } from "./unsaved-text";

// One function for each kind of tool result: the text for the model, the details for the app.

export function readResult(text: ViewedText, mode: AgentApprovalMode): WritingAgentToolResult {
  const { target, title, revision, complete, diagnostics } = text;
  const unsavedNote = isAutoApproval(mode)
    ? "（本轮已提交自动保存的修改内容）"
    : "（同轮候选内容，尚未落盘）";
  const note = text.unsaved ? unsavedNote : null;
  return {
    content:
      target.workspaceType === "long"
        ? renderLongReadResponse(target, title, text.content, text.metadataLines ?? [], note)
        : text.content,
    details: { schemaVersion: 1, kind: "read", target, title, revision, complete, diagnostics },
  };
}

export function listResult(list: AgentListResult): WritingAgentToolResult {
  const { content, complete, itemCount, diagnostics } = list;
  return { content, details: { schemaVersion: 1, kind: "list", complete, itemCount, diagnostics } };
}

export function resourceResult(
  action: "query-material" | "load-skill",
  { content, complete, itemCount, diagnostics }: AgentListResult,
): WritingAgentToolResult {
  return {
    content,
    details: { schemaVersion: 1, kind: "resource", action, complete, itemCount, diagnostics },
  };
}

export function proposalResult(
  proposal: AgentProposal,
  mode: AgentApprovalMode,
  counted: readonly WritingContentCountTarget[],
): WritingAgentToolResult {
  const { id, revision, summary, targetLane, operations, impactPreview } = proposal;
  const waiting = `已形成待审提案：${summary}`;
  const automatic = impactPreview.requiresManualApproval
    ? `${waiting}\n${PROPOSAL_WAITS_FOR_AUTHOR}`
    : `已提交：${summary}\n${AUTO_APPROVE_PROPOSAL_SUBMITTED}`;
  const outcome = isAutoApproval(mode) ? automatic : waiting;
  const created = operations.flatMap((operation) =>
    operation.kind === "create" ? [`id=${operation.target.id}`] : [],
  );
  const newTargets = created.length > 0 ? `\n同轮可继续引用的新目标：${created.join("、")}` : "";
  const lostTexts = lostTextNotes(proposal).join("");
  const loss = lostTexts && `\n${lostTexts}请在回复中告诉用户。`;
  return {
    content: appendWritingContentCounts(outcome + newTargets + loss, counted),
    details: {
      schemaVersion: 1,
      kind: "proposal",
      proposalId: id,
      proposalRevision: revision,
      summary,
      targetLane,
    },
  };
}

/** Nothing was staged, and the text tells the model why. */
export function noOpResult(content: string): WritingAgentToolResult {
  return { content, details: { schemaVersion: 1, kind: "none" } };
}
