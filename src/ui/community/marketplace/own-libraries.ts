import type { SkillLibraryManifest } from "@/domain/catalog/manifests";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";

/** Built-in libraries are neither written to nor shared. */
export function ownSkillLibraries(catalog: CatalogLibrarySnapshot | null): SkillLibraryManifest[] {
  return catalog?.skills.filter(({ isBuiltin }) => !isBuiltin) ?? [];
}
