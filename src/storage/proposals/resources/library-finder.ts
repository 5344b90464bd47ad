import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { MaterialLibraryManifest, SkillLibraryManifest } from "@/domain/catalog/manifests";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
} from "@/storage/files/backend/file-tree-backend";
import { CATALOG_PROJECT_PARENTS, catalogManifestPath } from "@/storage/files/layout/catalog-paths";
import { KnownManifests } from "@/storage/libraries/opening";

export interface FoundLibrary {
  readonly manifest: MaterialLibraryManifest | SkillLibraryManifest;
  readonly projectPath: string;
}

/** Finds a library by its id, although its folder is named by its title. */
export class LibraryFinder {
  private readonly manifests: KnownManifests;
  /**
   * Where each library was last found, so that reading one entry checks one manifest and not all.
   * The folder's manifest is checked against its file's version at every use.
   */
  private readonly lastFolders = new Map<string, string>();

  constructor(private readonly backend: FileTreeBackend) {
    this.manifests = new KnownManifests(backend);
  }

  async find(domain: CatalogDomain, libraryId: string): Promise<FoundLibrary | null> {
    const key = `${domain}:${libraryId}`;
    const lastFolder = this.lastFolders.get(key);
    const known = lastFolder && (await this.libraryIn(lastFolder, domain, libraryId));
    if (known) return known;
    const parent = CATALOG_PROJECT_PARENTS[`${domain}-library`];
    for (const entry of await this.backend.list(parent)) {
      const { kind, path } = assertFileTreeEntry(entry, parent);
      const found = kind === "directory" && (await this.libraryIn(path, domain, libraryId));
      if (!found) continue;
      this.lastFolders.set(key, path);
      return found;
    }
    return null;
  }

  private async libraryIn(
    projectPath: string,
    domain: CatalogDomain,
    libraryId: string,
  ): Promise<FoundLibrary | null> {
    // One unreadable folder must not hide the libraries after it.
    const path = catalogManifestPath(projectPath);
    const reading = await this.manifests.files.read(path).catch(() => null);
    if (!reading || !("manifest" in reading)) return null;
    const { manifest } = reading;
    const isWanted = manifest.id === libraryId && manifest.kind === `quillmere.${domain}-library`;
    return isWanted && "entries" in manifest ? { manifest, projectPath } : null;
  }
}
