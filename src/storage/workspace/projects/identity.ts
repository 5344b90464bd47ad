/*
 * Derives a work's type from the form of its id, then loads the manifest to confirm that the work
 * exists and carries that id.
 */
import { projectMatchesWorkspaceType, WORKSPACE_TYPES } from "@/domain/core/workspace-records";
import type { BookProjectRepository } from "@/storage/books/repository";
import type { LongProjectRepository } from "@/storage/novels/repository";
import type { ProjectIdentity } from "@/storage/workspace/ports";

export interface ProjectRepositories {
  readonly books: BookProjectRepository;
  readonly longProjects: LongProjectRepository;
}

/** The type of the work with this id. Fails unless the work exists. */
export async function loadProjectIdentity(
  id: string,
  { books, longProjects }: ProjectRepositories,
): Promise<ProjectIdentity> {
  // An id that fits no type is rejected before any storage is read.
  const workspaceType = WORKSPACE_TYPES.find((type) => projectMatchesWorkspaceType(id, type));
  if (workspaceType === undefined) throw new Error("作品 ID 无效。");
  const manifest = await (workspaceType === "long"
    ? longProjects.loadManifest(id)
    : books.loadManifest(workspaceType, id));
  // Guards against a folder whose manifest belongs to another work.
  if (manifest.id !== id) throw new Error("作品清单身份不匹配。");
  return { id, workspaceType };
}
