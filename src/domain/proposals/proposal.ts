import * as v from "valibot";
import { agentRuntimeIdentifierSchema, targetLaneSchema } from "@/domain/agent/fields";
import { agentBaseRevisionSchema } from "@/domain/agent/revisions";
import { targetBelongsToWorkspace } from "@/domain/agent/targets";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema, workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import { projectMatchesWorkspaceType, workspaceTypeSchema } from "@/domain/core/workspace-records";
import { storedLongOperationBatchSchema } from "@/domain/proposals/batches/durable-batch";
import { bookWorkspaceOperationBatchSchema } from "./book-batch";
import {
  agentImpactPreviewSchema,
  agentProposalDocumentWriteSchema,
  agentProposalOperationSchema,
  changeListSchema,
  operationTargets,
} from "./changes";
import { proposalUndoSnapshotSchema } from "./intent";

export const AGENT_PROPOSAL_STATUSES = [
  "pending",
  "accepting",
  "applied",
  "rejected",
  "conflict",
  "error",
] as const;
export type AgentProposalStatus = (typeof AGENT_PROPOSAL_STATUSES)[number];

/** An undone proposal stays "applied" and gets a `discardedAt`. */
const AGENT_PROPOSAL_TRANSITIONS: Readonly<
  Record<AgentProposalStatus, readonly AgentProposalStatus[]>
> = {
  pending: ["accepting", "rejected"],
  // It waits on when what it builds on has to be accepted first.
  accepting: ["applied", "conflict", "error", "pending"],
  error: ["accepting", "rejected"],
  conflict: ["accepting", "rejected"],
  applied: [],
  rejected: [],
};

export function canTransitionAgentProposal(
  from: AgentProposalStatus,
  to: AgentProposalStatus,
): boolean {
  return AGENT_PROPOSAL_TRANSITIONS[from].includes(to);
}

/** Whether a proposal still needs the author or the app. */
export function isActiveProposalStatus(status: AgentProposalStatus): boolean {
  return AGENT_PROPOSAL_TRANSITIONS[status].length > 0;
}

const proposalFieldsSchema = v.strictObject({
  schemaVersion: v.literal(1),
  id: prefixedWorkspaceIdSchema("proposal"),
  // Every write of the record raises it by one.
  revision: wholeNumberSchema(1),
  runId: agentRuntimeIdentifierSchema,
  assistantMessageId: agentRuntimeIdentifierSchema,
  projectId: workspaceStableIdSchema,
  workspaceType: workspaceTypeSchema,
  agentId: workspaceTypeSchema,
  kind: v.picklist(["workspace-change", "continuity-commit"]),
  targetLane: targetLaneSchema,
  toolCallIds: v.pipe(v.array(agentRuntimeIdentifierSchema), v.minLength(1), v.maxLength(1000)),
  summary: trimmedTextSchema(1, 10_000),
  baseRevisions: changeListSchema(agentBaseRevisionSchema),
  operations: changeListSchema(agentProposalOperationSchema),
  documentWrites: changeListSchema(agentProposalDocumentWriteSchema),
  impactPreview: agentImpactPreviewSchema,
  longOperationBatch: v.exactOptional(storedLongOperationBatchSchema),
  bookOperationBatch: v.exactOptional(bookWorkspaceOperationBatchSchema),
  approvalMode: v.picklist(["request-approval", "auto"]),
  status: v.picklist(AGENT_PROPOSAL_STATUSES),
  statusMessage: v.nullable(trimmedTextSchema(1, 2000)),
  createdAt: workspaceTimestampSchema,
  decidedAt: v.nullable(workspaceTimestampSchema),
  appliedAt: v.nullable(workspaceTimestampSchema),
  undoSnapshot: v.exactOptional(proposalUndoSnapshotSchema),
  discardedAt: v.exactOptional(workspaceTimestampSchema),
});
export type AgentProposal = RecordOf<typeof proposalFieldsSchema>;

/** One change that an agent wants to make to one work, with all that is needed to apply it. */
export const agentProposalSchema = v.pipe(
  proposalFieldsSchema,
  rules((proposal, report) => {
    validateChanges(proposal, report);
    validateBatches(proposal, report);
    validateStatus(proposal, report);
  }),
);

/** The exact revision of a proposal on which a decision was taken. */
export const agentProposalReservationSchema = v.strictObject({
  proposalId: prefixedWorkspaceIdSchema("proposal"),
  proposalRevision: wholeNumberSchema(1),
});
export type AgentProposalReservation = RecordOf<typeof agentProposalReservationSchema>;

export function proposalMatchesReservation(
  { id, revision }: Pick<AgentProposal, "id" | "revision">,
  { proposalId, proposalRevision }: AgentProposalReservation,
): boolean {
  return id === proposalId && revision === proposalRevision;
}

function validateChanges(proposal: AgentProposal, report: ReportIssue): void {
  const { workspaceType, operations, documentWrites, impactPreview } = proposal;
  if (!projectMatchesWorkspaceType(proposal.projectId, workspaceType)) {
    report(["projectId"], "Project/type mismatch.");
  }
  if (proposal.agentId !== workspaceType) report(["agentId"], "Agent/workspace mismatch.");
  if (operations.length + documentWrites.length === 0) report([], "Proposal contains no changes.");
  if (!areDistinct(proposal.toolCallIds)) report(["toolCallIds"], "Duplicate tool call id.");
  if (!areDistinct(proposal.baseRevisions.map(({ targetLane }) => targetLane))) {
    report(["baseRevisions"], "Duplicate base lane.");
  }
  const targets = [
    ...operations.flatMap(operationTargets),
    ...[...documentWrites, ...impactPreview.affectedTargets].map(({ target }) => target),
  ];
  if (!targets.every((target) => targetBelongsToWorkspace(target, workspaceType))) {
    report([], "Proposal contains a cross-workspace target.");
  }
  const commits = operations.filter(({ kind }) => kind === "continuity-commit").length;
  if (proposal.kind === "continuity-commit" && (workspaceType !== "long" || commits !== 1)) {
    report(["kind"], "Invalid continuity proposal.");
  }
}

function validateBatches(proposal: AgentProposal, report: ReportIssue): void {
  const { projectId, workspaceType, longOperationBatch: long, bookOperationBatch: book } = proposal;
  const { summary } = proposal.impactPreview;
  if (long && (workspaceType !== "long" || long.projectId !== projectId)) {
    report(["longOperationBatch"], "Long batch/proposal mismatch.");
  }
  if (long && long.impactPreview.summary !== summary) {
    report(["longOperationBatch", "impactPreview"], "Long batch impact mismatch.");
  }
  if (book && (book.workspaceType !== workspaceType || book.projectId !== projectId)) {
    report(["bookOperationBatch"], "Book batch/proposal mismatch.");
  }
  if (book && book.impactPreview.summary !== summary) {
    report(["bookOperationBatch", "impactPreview"], "Book batch impact mismatch.");
  }
  if (long && book) report([], "A proposal cannot contain two workspace batches.");
}

function validateStatus(proposal: AgentProposal, report: ReportIssue): void {
  const { status, decidedAt, appliedAt } = proposal;
  if (proposal.discardedAt !== undefined && (status !== "applied" || !proposal.undoSnapshot)) {
    report(["discardedAt"], "Discard requires an applied restore point.");
  }
  if (status === "pending") {
    if (decidedAt !== null || appliedAt !== null)
      report(["status"], "Pending proposal is undecided.");
    return;
  }
  if (decidedAt === null) report(["decidedAt"], "Decided proposal needs a timestamp.");
  if ((appliedAt !== null) !== (status === "applied")) {
    report(["appliedAt"], "Applied timestamp/status mismatch.");
  }
}
