import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { findWorkspaceDocumentSelection } from "@/domain/workspace/work-documents";
import { agentProposalDocumentId } from "./documents";
import type { AgentProposal } from "./proposal";

/** The document to open for a proposal: the first that it writes, else the only one so titled. */
export function findAgentProposalTargetSelection(
  proposal: AgentProposal,
  trees: readonly WorkspaceTreeNode[],
): WorkspaceDocumentSelection | null {
  const { projectId, documentWrites } = proposal;
  for (const { target } of documentWrites) {
    const documentId = agentProposalDocumentId(proposal, target);
    const selection = documentId && findWorkspaceDocumentSelection(trees, projectId, documentId);
    if (selection) return selection;
  }
  const titles = new Set(documentWrites.map(({ title }) => title));
  const [only, other] = projectDocuments(trees, projectId).filter(({ title }) => titles.has(title));
  return only && !other ? only : null;
}

function projectDocuments(
  trees: readonly WorkspaceTreeNode[],
  projectId: string,
): readonly WorkspaceDocumentSelection[] {
  const nodes = trees.filter((tree) => tree.projectId === projectId);
  for (const node of nodes) for (const child of node.children) nodes.push(child);
  return nodes.flatMap(({ document }) => document ?? []);
}
