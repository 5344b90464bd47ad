import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import {
  createLongProjectSummary,
  type LongProjectSummary,
} from "@/domain/workspace/project-summaries";
import type { WorkspaceDocumentSnapshot } from "@/domain/workspace/snapshots";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { LongProjectRepository } from "./repository";

export interface LongProjectReloadOptions {
  readonly longProjects: LongProjectRepository;
  readonly queue: ProjectOperationQueue;
  readDocument(selection: WorkspaceDocumentSelection): Promise<WorkspaceDocumentSnapshot>;
}

export interface LongProjectReload {
  readonly summary: LongProjectSummary;
  readonly tree: WorkspaceTreeNode;
  /** Null when the open document is another work's, or has gone. */
  readonly document: WorkspaceDocumentSnapshot | null;
}

/** Reads one novel again for the drawer, and the document that is open in it. */
export function reloadLongProject(
  { longProjects, queue, readDocument }: LongProjectReloadOptions,
  projectId: string,
  selection: WorkspaceDocumentSelection | null,
): Promise<LongProjectReload> {
  return queue.enqueue(projectId, async () => {
    const { manifest, index } = await longProjects.load(projectId);
    const tree = projectLongWorkspaceTree(manifest, index);
    const open = selection?.projectId === projectId ? findDocument(tree, selection) : null;
    return {
      summary: createLongProjectSummary(manifest, index, projectRootPath("long", projectId)),
      tree,
      document: open && (await readDocument(open)),
    };
  });
}

/** The selection with its current title. If several nodes show the document, the last one wins. */
function findDocument(
  tree: WorkspaceTreeNode,
  { documentId, documentPath }: WorkspaceDocumentSelection,
): WorkspaceDocumentSelection | null {
  const waiting = [tree];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    const { document, children } = node;
    if (document?.documentId === documentId && document.documentPath === documentPath) {
      return document;
    }
    for (const child of children) waiting.push(child); // a spread of thousands overflows the stack
  }
  return null;
}
