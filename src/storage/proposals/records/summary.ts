import * as v from "valibot";
import { agentRuntimeIdentifierSchema } from "@/domain/agent/fields";
import { wholeNumberSchema, workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import {
  AGENT_PROPOSAL_STATUSES,
  type AgentProposal,
  isActiveProposalStatus,
} from "@/domain/proposals/proposal";

const SETTLED_AGENT_PROPOSAL_STATUSES = ["applied", "rejected"] as const;

const agentProposalSummarySchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("proposal"),
  revision: wholeNumberSchema(1),
  runId: agentRuntimeIdentifierSchema,
  assistantMessageId: agentRuntimeIdentifierSchema,
  toolCallIds: v.pipe(v.array(agentRuntimeIdentifierSchema), v.minLength(1), v.maxLength(1000)),
  createdAt: workspaceTimestampSchema,
  hasWorkspaceBatch: v.boolean(),
  status: v.picklist(AGENT_PROPOSAL_STATUSES),
});
export type AgentProposalSummary = RecordOf<typeof agentProposalSummarySchema>;

const settledSummarySchema = v.strictObject({
  ...agentProposalSummarySchema.entries,
  status: v.picklist(SETTLED_AGENT_PROPOSAL_STATUSES),
});

/** Lets a listing skip settled proposals, whose files hold whole texts. The files always win. */
export const agentProposalIndexSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    settled: v.pipe(v.array(settledSummarySchema), v.maxLength(100_000)),
  }),
  rules(({ settled }, report) => {
    if (!areDistinct(settled.map(({ id }) => id))) {
      report(["settled"], "Duplicate proposal summary.");
    }
  }),
);

export function agentProposalSummary(proposal: AgentProposal): AgentProposalSummary {
  const { id, revision, runId, assistantMessageId, toolCallIds, createdAt, status } = proposal;
  const hasWorkspaceBatch = Boolean(proposal.longOperationBatch ?? proposal.bookOperationBatch);
  return {
    id,
    revision,
    runId,
    assistantMessageId,
    toolCallIds,
    createdAt,
    hasWorkspaceBatch,
    status,
  };
}

export function isSettledAgentProposalSummary({
  status,
}: Pick<AgentProposalSummary, "status">): boolean {
  return !isActiveProposalStatus(status);
}
