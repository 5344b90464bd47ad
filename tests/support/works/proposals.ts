/*
 * Builds one staged edit at three levels that refer to each other by id. The batch takes its base
 * manifest from the small book, the proposal lifts its operations, writes and preview out of the
 * batch, and the reply carries the message id that the proposal names. Everything is built anew by
 * each call.
 */
import { agentTargetLane } from "@/domain/agent/targets";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { smallBook } from "./small-book";

export const STAGED_AT = "2026-01-02T00:00:00.000Z";

/** An edit of the small book's first section. */
export function sectionEditBatch(): BookWorkspaceOperationBatch {
  // One base serves both manifests. The result differs from it only in revision, 7 to 8, and in
  // updatedAt, because the edited text travels in documentWrites and not in the manifest.
  const base = smallBook();
  const target = {
    workspaceType: "short",
    kind: "draft_section",
    id: "section_1",
    document: "body",
  } as const;
  const targetLane = agentTargetLane(target);
  // Has to equal the title that the small book gives section_1, since the write and the preview
  // both repeat it.
  const title = "第 1 节";
  // characterCount counts code points: "雨🌧" is 2, although its string length is 3. The counts in
  // the preview follow the single write, so a second write would need updatedCount and
  // affectedTargets changed too.
  return {
    schemaVersion: 1,
    id: "batch_1",
    projectId: base.id,
    workspaceType: "short",
    baseManifestRevision: base.revision,
    baseManifest: base,
    resultManifest: { ...base, revision: base.revision + 1, updatedAt: STAGED_AT },
    operations: [{ kind: "edit", target, changedFields: ["content"] }],
    documentWrites: [
      {
        target,
        targetLane,
        title,
        baseRevision: { kind: "content", value: `sha256:${"0".repeat(64)}`, characterCount: 2 },
        beforeContent: "雨🌧",
        finalContent: "雨停了。",
      },
    ],
    impactPreview: {
      summary: "让雨停下",
      destructive: false,
      requiresManualApproval: false,
      affectedTargets: [{ target, title, effect: "update" }],
      affectedTargetLanes: [targetLane],
      createdCount: 0,
      updatedCount: 1,
      deletedCount: 0,
      warnings: [],
    },
    createdAt: STAGED_AT,
  };
}

/** The pending proposal of that edit. */
export function sectionEditProposal(changes: Partial<AgentProposal> = {}): AgentProposal {
  // Built once, so the operations, writes and preview of the proposal are the same objects as
  // those inside bookOperationBatch.
  const batch = sectionEditBatch();
  const { projectId, operations, documentWrites, impactPreview } = batch;
  // The changes come last and are merged one level deep. Replacing operations leaves the batch
  // with the old ones, and a new status leaves decidedAt and appliedAt null unless they are passed
  // too.
  return {
    schemaVersion: 1,
    id: "proposal_1",
    revision: 1,
    runId: "run_1",
    assistantMessageId: "run_1:assistant",
    projectId,
    workspaceType: "short",
    agentId: "short",
    kind: "workspace-change",
    targetLane: "short:draft_section:section_1:body",
    toolCallIds: ["call_1"],
    summary: impactPreview.summary,
    baseRevisions: [],
    operations,
    documentWrites,
    impactPreview,
    bookOperationBatch: batch,
    approvalMode: "request-approval",
    status: "pending",
    statusMessage: null,
    createdAt: STAGED_AT,
    decidedAt: null,
    appliedAt: null,
    ...changes,
  };
}

/** The reply that staged it. */
export function proposingReply(proposalIds: readonly string[]): ChatMessage {
  // The id and runId repeat assistantMessageId and runId of the proposal; change them together or
  // the link between the two breaks.
  return {
    id: "run_1:assistant",
    runId: "run_1",
    role: "assistant",
    content: "",
    status: "complete",
    createdAt: STAGED_AT,
    proposalIds,
    generationTarget: { projectId: smallBook().id, workspaceType: "short", documentId: "doc_1" },
  };
}
