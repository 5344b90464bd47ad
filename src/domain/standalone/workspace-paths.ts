/*
 * Joins segments with slashes and checks the result as one path.
 */
import { assertSafeWorkspaceRelativePath } from "@/domain/core/workspace-paths";

export function joinWorkspacePath(...segments: readonly string[]): string {
  return assertSafeWorkspaceRelativePath(segments.join("/"));
}
