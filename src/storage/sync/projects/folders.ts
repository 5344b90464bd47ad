import { QuillmereError } from "@/domain/core/app-error";
import type { SyncItem } from "@/domain/sync/item";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { CATALOG_PROJECT_PARENTS } from "@/storage/files/layout/catalog-paths";
import {
  CATALOG_PROJECTS_DIRECTORY,
  LONG_PROJECTS_DIRECTORY,
} from "@/storage/files/layout/project-paths";
import { isUnfinishedWorkFolder } from "@/storage/files/layout/work-folders";
import { MARKETPLACE_INSTALL_INTENT } from "@/storage/libraries/installs/intent";

/** The kinds of item that are folders of the workspace. */
export type SyncProjectKind = Exclude<SyncItem["kind"], "model-config">;

/** In the order of the inventory. */
export const SYNC_PROJECT_KINDS = [
  "book",
  "long-book",
  "material-library",
  "material-group",
  "skill-library",
  "skill-group",
] as const satisfies readonly SyncProjectKind[];

export const SYNC_PROJECT_PARENT_BY_KIND: Readonly<Record<SyncProjectKind, string>> = {
  book: CATALOG_PROJECTS_DIRECTORY,
  "long-book": LONG_PROJECTS_DIRECTORY,
  ...CATALOG_PROJECT_PARENTS,
};

export function projectKindOfKey(key: string): SyncProjectKind | undefined {
  return SYNC_PROJECT_KINDS.find((kind) => key.startsWith(`${kind}:`));
}

/** All projects of a kind, or a failure: sync takes a project that is not listed for deleted. */
export async function syncProjectRoots(
  backend: FileTreeBackend,
  kind: SyncProjectKind,
): Promise<readonly string[]> {
  if (await backend.exists(MARKETPLACE_INSTALL_INTENT)) {
    throw new QuillmereError("storage", "技能安装尚未恢复完成，请重启后再同步。");
  }
  return projectRootsIn(backend, SYNC_PROJECT_PARENT_BY_KIND[kind]);
}

export async function projectRootsIn(
  backend: FileTreeBackend,
  parent: string,
): Promise<readonly string[]> {
  // A library's folder is named by its title, which may hold anything.
  const holdsWorks = parent === CATALOG_PROJECTS_DIRECTORY || parent === LONG_PROJECTS_DIRECTORY;
  return (await backend.listStrict(parent))
    .filter(({ kind, name }) => kind === "directory" && !name.startsWith("."))
    .filter(({ name }) => !(holdsWorks && isUnfinishedWorkFolder(name)))
    .map(({ path }) => path);
}
