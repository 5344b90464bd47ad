import type { WorkspaceDocumentSelection, WorkspaceType } from "./workspace-records";

/** One line of a work's tree in the drawer: the work itself, a group, or a document. */
export interface WorkspaceTreeNode {
  /** Unique within the work. */
  readonly id: string;
  readonly nodeType: "project" | "group" | "document";
  readonly label: string;
  readonly projectId: string;
  readonly workspaceType: WorkspaceType;
  readonly badge?: string;
  readonly readOnly?: boolean;
  /** What a tap opens. Its title is the document's own, which the label need not repeat. */
  readonly document?: WorkspaceDocumentSelection;
  readonly characterStateDocument?: WorkspaceDocumentSelection;
  /** The author may put the children in another order, except for those that are locked. */
  readonly reorderableChildren?: true;
  readonly orderLocked?: true;
  readonly children: readonly WorkspaceTreeNode[];
}

/** Forms the ids by which the drawer knows a work's nodes. */
export const projectNodeId = (projectId: string) => `${projectId}:project`;
export const groupNodeId = (projectId: string, key: string) => `${projectId}:group:${key}`;
export const documentNodeId = (projectId: string, documentId: string) =>
  `${projectId}:document:${documentId}`;
