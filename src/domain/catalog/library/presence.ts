import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import type { LibraryAddress } from "./selection";

/** A library that is listed but can't be read is not gone: it may be back after a repair. */
export function isLibraryGone(
  catalog: CatalogLibrarySnapshot | null,
  { domain, libraryId }: LibraryAddress,
): boolean {
  if (catalog === null) return false;
  const libraries = domain === "skill" ? catalog.skills : catalog.materials;
  return (
    !libraries.some(({ id }) => id === libraryId) &&
    !catalog.projectDiagnostics.some(({ projectId }) => projectId === libraryId)
  );
}
