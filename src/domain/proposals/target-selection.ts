import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { longStructureView } from "@/domain/novels/structure-views";
import { findWorkspaceDocumentSelection } from "@/domain/workspace/work-documents";
import { longProposalIndexViews } from "./batches/durable-batch";
import { agentProposalDocumentId } from "./documents";
import type { AgentProposal } from "./proposal";

/**
 * The page to open for a proposal: the first text that it writes, else that of the first object which it
 * creates or changes, else the only one so titled.
 */
export function findAgentProposalTargetSelection(
  proposal: AgentProposal,
  trees: readonly WorkspaceTreeNode[],
): WorkspaceDocumentSelection | null {
  const { projectId, documentWrites } = proposal;
  for (const target of pageTargets(proposal)) {
    const documentId = pageId(proposal, target);
    const selection = documentId && findWorkspaceDocumentSelection(trees, projectId, documentId);
    if (selection) return selection;
  }
  const titles = new Set(documentWrites.map(({ title }) => title));
  const [only, other] = projectDocuments(trees, projectId).filter(({ title }) => titles.has(title));
  return only && !other ? only : null;
}

/** Whether the drawer has a page for what was changed, once the trees are read again. */
export function hasPage(proposal: AgentProposal): boolean {
  return pageTargets(proposal).some((target) => pageId(proposal, target) !== undefined);
}

function pageTargets({ documentWrites, operations }: AgentProposal): readonly WritingAgentTarget[] {
  const changed = operations.flatMap((operation) =>
    operation.kind === "create" || operation.kind === "edit" ? [operation.target] : [],
  );
  return [...documentWrites.map(({ target }) => target), ...changed];
}

/** Plot points and foreshadowing have no text of their own, but a page that shows them. */
function pageId(proposal: AgentProposal, target: WritingAgentTarget): string | undefined {
  const pageOf = (objectId: string) => longStructureView(objectId, proposal.createdAt).id;
  switch (target.kind) {
    case "arc":
    case "foreshadow":
      return pageOf(target.id);
    case "beat": {
      const batch = proposal.longOperationBatch;
      const threads = batch ? longProposalIndexViews(batch).result.plot.foreshadowing : [];
      const thread = threads.find(({ beats }) => beats.some(({ id }) => id === target.id));
      return thread && pageOf(thread.id);
    }
    default:
      return agentProposalDocumentId(proposal, target);
  }
}

function projectDocuments(
  trees: readonly WorkspaceTreeNode[],
  projectId: string,
): readonly WorkspaceDocumentSelection[] {
  const nodes = trees.filter((tree) => tree.projectId === projectId);
  for (const node of nodes) for (const child of node.children) nodes.push(child);
  return nodes.flatMap(({ document }) => document ?? []);
}
