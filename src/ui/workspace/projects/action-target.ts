import type { WorkspaceType } from "@/domain/core/workspace-records";

/** The work that a menu or dialog is about. */
export interface WorkspaceProjectActionTarget {
  readonly projectId: string;
  readonly title: string;
  readonly workspaceType: WorkspaceType;
  /** Narrows the menu to one part of the work's structure, such as a stage. */
  readonly scope?: { readonly label: string };
}
