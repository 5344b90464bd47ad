import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";

/** One of the two texts of a draft section. */
export interface SectionDocument {
  readonly label: "正文" | "人物状态";
  readonly documentId: string;
}

/** The draft section of a short story or script that contains the open document. */
export function editorBookSection(
  trees: readonly WorkspaceTreeNode[],
  open: WorkspaceDocumentSelection | null,
): WorkspaceTreeNode | null {
  if (open === null || open.workspaceType === "long") return null; // novels have chapters
  const nodes = trees.filter(({ projectId }) => projectId === open.projectId);
  for (const node of nodes) {
    if (sectionDocuments(node).some(({ documentId }) => documentId === open.documentId)) {
      return node;
    }
    nodes.push(...node.children); // breadth-first: the loop visits appended nodes too
  }
  return null;
}

/** Empty for a node that is not a draft section. */
export function sectionDocuments({
  document,
  characterStateDocument,
}: WorkspaceTreeNode): readonly SectionDocument[] {
  if (!document || !characterStateDocument) return [];
  return [
    { label: "正文", documentId: document.documentId },
    { label: "人物状态", documentId: characterStateDocument.documentId },
  ];
}
