import type { AgentProposal } from "@/domain/proposals/proposal";
import type { ProposalSelection } from "./inventory";

const DIAGNOSTIC_MESSAGES = {
  "invalid-proposal": "提案文件损坏或与当前作品身份不匹配。",
  "orphan-proposal": "提案已保存但尚未写入会话引用，可恢复展示但不会自动应用。",
  "missing-proposal": "会话引用的提案文件不存在。",
} as const;

export interface ProposalDiagnostic {
  readonly code: keyof typeof DIAGNOSTIC_MESSAGES;
  readonly proposalId: string;
  readonly message: string;
}

export interface ProposalReconciliation {
  readonly proposals: readonly AgentProposal[];
  /** Stored, but not referenced: the app stopped between the two writes. */
  readonly orphanProposalIds: readonly string[];
  readonly missingProposalIds: readonly string[];
  readonly diagnostics: readonly ProposalDiagnostic[];
  readonly complete: boolean;
}

/** Compares all proposals of a work with the ids that its conversation references. */
export function reconcileReferences(
  { proposals, invalid }: ProposalSelection,
  referencedIds: readonly string[],
): ProposalReconciliation {
  const referenced = new Set(referencedIds);
  const stored = new Set(proposals.map(({ id }) => id));
  const orphanProposalIds = [...stored].filter((id) => !referenced.has(id));
  const missingProposalIds = [...referenced].filter((id) => !stored.has(id));
  const diagnostics = [
    ...invalid.map(({ proposalId }) => diagnostic("invalid-proposal", proposalId)),
    ...orphanProposalIds.map((id) => diagnostic("orphan-proposal", id)),
    ...missingProposalIds.map((id) => diagnostic("missing-proposal", id)),
  ];
  const complete = diagnostics.length === 0;
  return { proposals, orphanProposalIds, missingProposalIds, diagnostics, complete };
}

function diagnostic(code: ProposalDiagnostic["code"], proposalId: string): ProposalDiagnostic {
  return { code, proposalId, message: DIAGNOSTIC_MESSAGES[code] };
}
