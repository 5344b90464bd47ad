import type { BookType } from "@/domain/core/workspace-records";

/** The short story or script whose structure is open. */
export interface BookTarget {
  readonly projectId: string;
  readonly title: string;
  readonly workspaceType: BookType;
}
