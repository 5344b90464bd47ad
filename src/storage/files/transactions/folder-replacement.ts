import { workspacePathIsWithin } from "@/domain/core/workspace-paths";
import { LONG_PROJECT_STAGING } from "./long-project-intent";

export interface FolderReplacement {
  readonly moves: readonly { readonly from: string; readonly to: string }[];
  /** Staged texts that `moves` puts in place, by their final paths. */
  readonly movedIn: ReadonlyMap<string, string>;
  /** The remaining texts, which are written one by one. */
  readonly writes: ReadonlyMap<string, string>;
}

/**
 * Plans how new texts replace the content of one of a novel's folders. The old files move to its
 * subfolder `keptIn`, so copies of them among the texts need not be written. Whole folders are
 * moved, since moving tens of thousands of files one by one would take minutes.
 */
export function folderReplacement(
  folder: string,
  keptIn: string,
  oldNames: readonly string[],
  texts: ReadonlyMap<string, string>,
): FolderReplacement {
  const movedIn = new Map<string, string>();
  const writes = new Map<string, string>();
  const newNames = new Set<string>();
  for (const [path, text] of texts) {
    if (workspacePathIsWithin(`${keptIn}/${folder}`, path)) continue;
    if (workspacePathIsWithin(keptIn, path) || !workspacePathIsWithin(folder, path)) {
      writes.set(path, text);
      continue;
    }
    movedIn.set(path, text);
    const [name = ""] = path.slice(folder.length + 1).split("/");
    newNames.add(name);
  }
  const inFolder = (names: Iterable<string>) => Array.from(names, (name) => `${folder}/${name}`);
  const leaving = inFolder(oldNames).filter((path) => path !== keptIn);
  const moves = [
    ...leaving.map((path) => ({ from: path, to: `${keptIn}/${path}` })),
    ...inFolder(newNames).map((path) => ({ from: `${LONG_PROJECT_STAGING}/${path}`, to: path })),
  ];
  return { moves, movedIn, writes };
}
