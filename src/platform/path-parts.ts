/** The folder that holds the entry at a path, and the entry's name in it. */
export function pathParts(path: string): { readonly folder: string; readonly name: string } {
  if (path === "") throw new Error("The documents folder has no parent and cannot be changed.");
  const slash = path.lastIndexOf("/");
  return { folder: path.slice(0, Math.max(slash, 0)), name: path.slice(slash + 1) };
}
