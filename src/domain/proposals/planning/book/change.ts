import type { BookProjectManifest } from "@/domain/books/manifest";
import type { BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";

export type BookImpactPreview = BookWorkspaceOperationBatch["impactPreview"];
export type BookImpactTarget = BookImpactPreview["affectedTargets"][number];

/** What one intent does to a book. The manifest's revision and time are still those of the base. */
export interface BookChange
  extends Pick<BookWorkspaceOperationBatch, "operations" | "documentWrites"> {
  readonly manifest: BookProjectManifest;
  readonly impactTargets: readonly BookImpactTarget[];
}
