import type { CatalogProjectDomain, CatalogProjectKind } from "@/domain/catalog/kinds";
import type { CatalogProjectRegistration } from "@/domain/catalog/registrations";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";

/** Where libraries and groups live, each in a folder named by its title, in the order of a scan. */
export const CATALOG_PROJECT_PARENTS = {
  "skill-library": "catalog-projects/skills",
  "skill-group": "catalog-projects/skill-groups",
  "material-library": "catalog-projects/materials",
  "material-group": "catalog-projects/material-groups",
} as const satisfies Readonly<Record<CatalogProjectDomain, string>>;

export const CATALOG_KIND_DOMAIN = {
  "quillmere.skill-library": "skill-library",
  "quillmere.skill-group": "skill-group",
  "quillmere.material-library": "material-library",
  "quillmere.material-group": "material-group",
} as const satisfies Readonly<Record<CatalogProjectKind, CatalogProjectDomain>>;

/** Libraries and groups that are being made or removed. */
export const CATALOG_STAGING_DIRECTORY = "catalog-projects/.catalog-staging";

/** The name of a library's folder in the staging folder, while its deletion is unfinished. */
export const DELETED_LIBRARY_NAME = /^\.deleted-library-[0-9a-f]{64}$/;

export const CATALOG_MANIFEST_FILE = "quillmere.json";
/** In libraries only. */
export const CATALOG_ENTRIES_DIRECTORY = "entries";

export function catalogManifestPath(projectPath: string): string {
  return joinWorkspacePath(projectPath, CATALOG_MANIFEST_FILE);
}

export function catalogEntriesPath(projectPath: string): string {
  return joinWorkspacePath(projectPath, CATALOG_ENTRIES_DIRECTORY);
}

export function catalogProjectEntryPath(
  { projectPath }: Pick<CatalogProjectRegistration, "projectPath">,
  entryPath: string,
): string {
  return joinWorkspacePath(projectPath, entryPath);
}
