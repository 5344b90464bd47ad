/*
 * Computes on slash-separated workspace paths as plain strings, with the empty string as the root,
 * and throws for a path that fails the safety check.
 */
import { isSafeWorkspaceRelativePath } from "@/domain/core/workspace-paths";

/** The path of the workspace root. */
export const WORKSPACE_ROOT = "";

export class UnsafeWorkspacePathError extends Error {
  override readonly name = "UnsafeWorkspacePathError";

  constructor(path: string) {
    super(`Unsafe workspace path: ${JSON.stringify(path)}`);
  }
}

/** Gives the path back unchanged, or refuses one that could leave the workspace. */
export function assertSafeWorkspacePath(path: string, rootAllowed = false): string {
  const safe = path === WORKSPACE_ROOT ? rootAllowed : isSafeWorkspaceRelativePath(path);
  if (!safe) throw new UnsafeWorkspacePathError(path);
  return path;
}

export function joinWorkspacePath(folder: string, path: string): string {
  return folder === WORKSPACE_ROOT ? path : `${folder}/${path}`;
}

export function workspaceParentPath(path: string): string {
  // Without a slash the index is -1, and the clamp to 0 gives the root; an unclamped -1 would turn
  // "a.md" into "a.m".
  return path.slice(0, Math.max(path.lastIndexOf("/"), 0));
}

export function workspaceBaseName(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}
