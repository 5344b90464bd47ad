import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { WorkspaceTreeNode } from "@/domain/workspace/tree-node";

type Trees = readonly WorkspaceTreeNode[];

/** What to open for a document id of a work. */
export function findWorkspaceDocumentSelection(
  trees: Trees,
  projectId: string,
  documentId: string,
): WorkspaceDocumentSelection | null {
  return documentsOf(trees, projectId)?.byId.get(documentId)?.selection ?? null;
}

/** The document that a work opens with: the first one that the author may write in. */
export function firstWorkspaceDocumentSelection(
  trees: Trees,
  projectId: string,
): WorkspaceDocumentSelection | null {
  return documentsOf(trees, projectId)?.firstWritable ?? null;
}

/** What no tree holds can't be written either. */
export function workspaceDocumentIsReadOnly(
  trees: Trees,
  projectId: string,
  documentId: string,
): boolean {
  return documentsOf(trees, projectId)?.byId.get(documentId)?.readOnly ?? true;
}

interface WorkDocuments {
  readonly byId: ReadonlyMap<
    string,
    { readonly selection: WorkspaceDocumentSelection; readonly readOnly: boolean }
  >;
  readonly firstWritable: WorkspaceDocumentSelection | null;
}

const documentsByRoot = new WeakMap<WorkspaceTreeNode, WorkDocuments>();

function documentsOf(trees: Trees, projectId: string): WorkDocuments | undefined {
  const root = trees.find((tree) => tree.projectId === projectId);
  if (!root) return undefined;
  // Asked at every keystroke of the editor: a novel's tree is walked once.
  const known = documentsByRoot.get(root) ?? collectDocuments(root);
  documentsByRoot.set(root, known);
  return known;
}

/** Level by level: of two nodes with the same document, the one nearer to the root counts. */
function collectDocuments(root: WorkspaceTreeNode): WorkDocuments {
  const byId = new Map<string, { selection: WorkspaceDocumentSelection; readOnly: boolean }>();
  let firstWritable: WorkspaceDocumentSelection | null = null;
  const nodes = [root];
  for (const node of nodes) {
    const readOnly = node.readOnly === true;
    for (const selection of [node.document, node.characterStateDocument]) {
      if (selection && !byId.has(selection.documentId)) {
        byId.set(selection.documentId, { selection, readOnly });
      }
    }
    if (node.document && !readOnly) firstWritable ??= node.document;
    for (const child of node.children) nodes.push(child);
  }
  return { byId, firstWritable };
}
