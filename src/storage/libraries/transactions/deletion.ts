import {
  type CatalogProjectManifest,
  catalogProjectManifestSchema,
} from "@/domain/catalog/manifests";
import type { CatalogProjectRegistration } from "@/domain/catalog/registrations";
import { QuillmereError } from "@/domain/core/app-error";
import { safeParse } from "@/domain/core/schema";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import type { WorkspaceProjectRegistry } from "@/domain/workspace/registries";
import { assertFileTreeEntry } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath, workspaceParentPath } from "@/storage/files/backend/file-tree-paths";
import {
  CATALOG_PROJECT_PARENTS,
  CATALOG_STAGING_DIRECTORY,
  catalogManifestPath,
  DELETED_LIBRARY_NAME,
} from "@/storage/files/layout/catalog-paths";
import { jsonIn } from "@/storage/files/validated-json";
import type { LibraryFiles } from "./commit";

export interface LibraryDeletionOptions extends LibraryFiles {
  readonly registries: {
    bootstrap(): Promise<{ readonly registry: WorkspaceProjectRegistry }>;
    removeLibraryProject(registration: CatalogProjectRegistration): Promise<void>;
  };
  now(): string;
}

/** Deletes a library with its places in groups. The next start finishes an interrupted deletion. */
export async function deleteCatalogLibrary(
  options: LibraryDeletionOptions,
  library: CatalogProjectRegistration,
): Promise<void> {
  const { backend } = options;
  const parent = CATALOG_PROJECT_PARENTS[library.domain];
  if (!isLibrary(library) || workspaceParentPath(library.projectPath) !== parent) {
    throw new QuillmereError("storage", "资料库路径无效，已停止删除。");
  }
  const staged = joinWorkspacePath(CATALOG_STAGING_DIRECTORY, deletionName(library));
  if (await backend.exists(staged)) throw new QuillmereError("storage", "删除目录已存在，请重试。");
  await backend.move(library.projectPath, staged); // commit point
  await removeDeletedLibraryMemberships(options, await registrationsOf(options), library);
  await options.registries.removeLibraryProject(library); // last: a recovery finds the library by it
  await backend.delete(staged).catch(() => {}); // the next start removes what is left
}

/** Finishes the deletions whose folders are still in the staging folder. */
export async function recoverDeletedCatalogLibraries(
  options: LibraryDeletionOptions,
): Promise<void> {
  const { backend } = options;
  if (!(await backend.exists(CATALOG_STAGING_DIRECTORY))) return;
  // A group that stays unreadable must not keep the deletion unfinished for ever.
  const readGroup = (path: string) => readManifest(options, path).catch(() => null);
  for (const item of await backend.listStrict(CATALOG_STAGING_DIRECTORY)) {
    const { name, path, kind } = assertFileTreeEntry(item, CATALOG_STAGING_DIRECTORY);
    if (kind !== "directory" || !DELETED_LIBRARY_NAME.test(name)) continue;
    const registrations = await registrationsOf(options);
    const library = registrations.find((one) => isLibrary(one) && deletionName(one) === name);
    if (library && !(await backend.exists(library.projectPath))) {
      await removeDeletedLibraryMemberships(options, registrations, library, readGroup);
      await options.registries.removeLibraryProject(library);
    }
    await backend.delete(path);
  }
}

/**
 * Groups that lack the library are not written, so this can run again. `readGroup` gives null for
 * a group that is to be skipped.
 */
export async function removeDeletedLibraryMemberships(
  options: LibraryFiles & Pick<LibraryDeletionOptions, "now">,
  registrations: readonly CatalogProjectRegistration[],
  deleted: CatalogProjectRegistration,
  readGroup = (path: string) => readManifest(options, path),
): Promise<void> {
  const { writer, now } = options;
  const family = deleted.domain === "skill-library" ? "skill-group" : "material-group";
  for (const group of registrations.filter(({ domain }) => domain === family)) {
    const path = catalogManifestPath(group.projectPath);
    const manifest = await readGroup(path);
    if (manifest?.id !== group.id || !("members" in manifest)) continue;
    const slots = Object.entries(manifest.members);
    const kept = slots.filter(([, libraryId]) => libraryId !== deleted.id);
    if (kept.length === slots.length) continue;
    const members = Object.fromEntries(kept);
    const next = { ...manifest, members, revision: manifest.revision + 1, updatedAt: now() };
    await writer.writeJson(path, next, catalogProjectManifestSchema);
  }
}

/** Null when it is missing or damaged. A failed read fails: that group may have the library. */
async function readManifest(
  { backend }: LibraryFiles,
  path: string,
): Promise<CatalogProjectManifest | null> {
  if (!(await backend.exists(path))) return null;
  const result = safeParse(catalogProjectManifestSchema, jsonIn(await backend.read(path)));
  return result.success ? result.output : null;
}

async function registrationsOf({ registries }: LibraryDeletionOptions) {
  return (await registries.bootstrap()).registry.catalog.libraryProjects;
}

function isLibrary({ domain }: CatalogProjectRegistration): boolean {
  return domain === "skill-library" || domain === "material-library";
}

function deletionName({ domain, id, projectPath }: CatalogProjectRegistration): string {
  return `.deleted-library-${sha256Hex(utf8Encode(JSON.stringify([domain, id, projectPath])))}`;
}
