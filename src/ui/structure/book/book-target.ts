import type { BookProjectManifest } from "@/domain/books/book-manifest";

/** The short story or script whose structure is open. */
export interface BookTarget {
  readonly projectId: string;
  readonly title: string;
  readonly workspaceType: BookProjectManifest["bookType"];
}
