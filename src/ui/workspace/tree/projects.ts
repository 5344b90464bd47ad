import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { WorkspaceProjectSummary } from "@/domain/workspace/project-summaries";

/** One work as the drawer lists it. */
export interface WorkspaceTreeProject {
  readonly id: string;
  readonly title: string;
  readonly workspaceType: WorkspaceType;
  /** The number of texts in the work; only in the accessibility label. */
  readonly detail?: string;
  /** The work's own nodes, not copied: a novel has tens of thousands. */
  readonly nodes: readonly WorkspaceTreeNode[];
}

export function toWorkspaceTreeProjects(
  trees: readonly WorkspaceTreeNode[],
  projects: readonly Pick<WorkspaceProjectSummary, "id" | "documentCount">[],
): readonly WorkspaceTreeProject[] {
  const counts = new Map(projects.map(({ id, documentCount }) => [id, documentCount]));
  return trees.map(({ projectId, label, workspaceType, children }) => {
    const count = counts.get(projectId);
    return {
      id: projectId,
      title: label,
      workspaceType,
      ...(count !== undefined && { detail: `${count.toLocaleString()} 个文本` }),
      nodes: children,
    };
  });
}
