import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import { safeParse } from "@/domain/core/schema";
import type { BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";
import { revertedStructure, type UndoObstacle } from "./revert-changes";

/** The manifest without an applied batch, or what keeps it from being taken back. */
export function revertedBookManifest(
  { baseManifest: before, resultManifest: after }: BookWorkspaceOperationBatch,
  current: BookProjectManifest,
  updatedAt: string,
): BookProjectManifest | UndoObstacle {
  const check = (manifest: unknown) => safeParse(bookProjectManifestSchema, manifest);
  const reverted = revertedStructure(check, { before, after }, current, updatedAt);
  if (typeof reverted === "string") return reverted;
  return { ...reverted, revision: current.revision + 1, updatedAt };
}
