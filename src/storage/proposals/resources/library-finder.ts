import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { MaterialLibraryManifest, SkillLibraryManifest } from "@/domain/catalog/manifests";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
} from "@/storage/files/backend/file-tree-backend";
import { CATALOG_PROJECT_PARENTS, catalogManifestPath } from "@/storage/files/layout/catalog-paths";
import { type KnownManifests, knownManifests } from "@/storage/libraries/opening";

export interface FoundLibrary {
  readonly manifest: MaterialLibraryManifest | SkillLibraryManifest;
  readonly projectPath: string;
}

/** Finds a library by its id, although its folder is named by its title. */
export class LibraryFinder {
  /** Without it, a page of a listing of 300 materials took 1,240 ms instead of 25 (no JIT). */
  private readonly manifests: KnownManifests;
  /**
   * Where each library was last found, so that reading one entry checks one manifest and not all.
   * The folder's manifest is checked against its file's version at every use. Among 20 libraries,
   * that page takes 600 calls to the device with it, and 3,900 without.
   */
  private readonly lastFolders = new Map<string, string>();

  constructor(private readonly backend: FileTreeBackend) {
    this.manifests = knownManifests(backend);
  }

  /** Null when there is no such library. Fails when the device does and the library may be there. */
  async find(domain: CatalogDomain, libraryId: string): Promise<FoundLibrary | null> {
    const failures: unknown[] = [];
    // One unreadable folder must not hide the libraries after it.
    const lookIn = (folder: string) =>
      this.libraryIn(folder, domain, libraryId).catch((failure) => {
        failures.push(failure);
        return null;
      });
    const key = `${domain}:${libraryId}`;
    const lastFolder = this.lastFolders.get(key);
    const known = lastFolder && (await lookIn(lastFolder));
    if (known) return known;
    const parent = CATALOG_PROJECT_PARENTS[`${domain}-library`];
    for (const entry of await this.backend.list(parent)) {
      const { kind, path } = assertFileTreeEntry(entry, parent);
      const found = kind === "directory" && (await lookIn(path));
      if (!found) continue;
      this.lastFolders.set(key, path);
      return found;
    }
    if (failures.length > 0) throw failures[0];
    return null;
  }

  private async libraryIn(
    projectPath: string,
    domain: CatalogDomain,
    libraryId: string,
  ): Promise<FoundLibrary | null> {
    const reading = await this.manifests.read(catalogManifestPath(projectPath));
    if (!reading || !("manifest" in reading)) return null;
    const { manifest } = reading;
    const isWanted = manifest.id === libraryId && manifest.kind === `quillmere.${domain}-library`;
    return isWanted && "entries" in manifest ? { manifest, projectPath } : null;
  }
}
