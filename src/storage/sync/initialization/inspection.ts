/*
 * Condenses the local data that an initialisation would replace into one hash, and counts the
 * works in it. It walks the target folders level by level, notes a digest for each file and a
 * fixed word for each folder, and hashes the sorted list. Taking the hash again later and
 * comparing shows whether anything has changed in between.
 */
import { toHex, utf8Encode } from "@/domain/core/sha256";
import type { Digests } from "@/platform/platform";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { WORKSPACE_ROOT } from "@/storage/files/backend/file-tree-paths";
import { mapWithPauses } from "@/storage/files/map-concurrently";
import { ParsedFileCache } from "@/storage/files/parsed-file-cache";
import { projectRootsIn, SYNC_PROJECT_PARENT_BY_KIND } from "@/storage/sync/projects/folders";
import { assertNoPendingInitialization, isTargetPath, PROJECTS_ROOT } from "./targets";

export interface LocalDataInspection {
  /** Changes with anything that an initialisation would replace, except the sync metadata. */
  readonly fingerprint: string;
  readonly itemCount: number;
}

/**
 * Works in the unreadable import folder count too, since they would be replaced as well.
 */
const COUNTED_PARENTS = [
  ...Object.values(SYNC_PROJECT_PARENT_BY_KIND),
  `${PROJECTS_ROOT}/imported-unreadable`,
];

/** Tells whether the local data is still what the author was shown in the preview. */
export class InitializationInspector {
  /** By file version: one initialisation takes the fingerprint three times. */
  private readonly fileDigests: ParsedFileCache<string>;

  constructor(
    private readonly backend: FileTreeBackend,
    private readonly digests: Digests,
  ) {
    this.fileDigests = new ParsedFileCache(backend, async (file) =>
      this.digestOf(await backend.read(file)),
    );
  }

  async inspectInitializationData(): Promise<LocalDataInspection> {
    const { backend } = this;
    await assertNoPendingInitialization(backend);
    const pairs = new Map<string, string | null>();
    // Names are filtered at the root alone; everything below a target belongs to it.
    let level = (await backend.listStrict(WORKSPACE_ROOT)).filter(({ name }) => isTargetPath(name));
    while (level.length > 0) {
      const children = await mapWithPauses(level, async ({ path, kind }) => {
        // Folders are noted too, so adding or removing an empty one changes the fingerprint.
        pairs.set(path, kind === "file" ? await this.fileDigests.read(path) : "directory");
        return kind === "file" ? [] : backend.listStrict(path);
      });
      level = children.flat();
    }
    // Files of a level are read concurrently and fill the map in varying order, so unsorted paths
    // could give unchanged data another fingerprint.
    const sorted = [...pairs.keys()].sort().map((path) => [path, pairs.get(path)]);
    const projects = await Promise.all(
      COUNTED_PARENTS.map((parent) => projectRootsIn(backend, parent)),
    );
    return {
      fingerprint: await this.digestOf(JSON.stringify(sorted)),
      itemCount: projects.flat().length,
    };
  }

  private async digestOf(text: string): Promise<string> {
    return toHex(await this.digests.sha256(utf8Encode(text)));
  }
}
