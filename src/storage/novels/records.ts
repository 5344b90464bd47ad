import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { type LongProjectManifest, LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import {
  PROJECT_MANIFEST_FILE,
  projectFilePath,
  projectRootPath,
} from "@/storage/files/layout/project-paths";
import { IndexTexts } from "./index-text";
import { ensureDesktopLongProject, type LongProjectAccess, readFileVersions } from "./opening";
import { type LoadedLongProject, LongProjectParseCache } from "./parse-cache";

/** The manifest and the index of each novel, which are read together and change together. */
export class NovelRecords {
  private readonly access: LongProjectAccess;
  private readonly corruptBackup: CorruptFileBackup;
  private readonly parsed = new LongProjectParseCache();
  private readonly indexTexts = new IndexTexts();

  constructor(options: LongProjectAccess & { readonly corruptBackup: CorruptFileBackup }) {
    this.access = options;
    this.corruptBackup = options.corruptBackup;
  }

  async load(projectId: string): Promise<LoadedLongProject> {
    return this.complete(projectId, await this.open(projectRootPath("long", projectId)));
  }

  /** Opens the novel in a folder without checking that it belongs there. */
  open(root: string): Promise<LoadedLongProject> {
    return ensureDesktopLongProject(this.access, root, this.parsed);
  }

  /** Checks that both records belong to this novel. One that doesn't is put aside. */
  complete(projectId: string, novel: LoadedLongProject): LoadedLongProject | Promise<never> {
    const { manifest, index } = novel;
    if (manifest.id !== projectId) return this.putAside(projectId, PROJECT_MANIFEST_FILE);
    if (index.bookId === projectId) return novel;
    return this.putAside(projectId, manifest.workspaceIndexFile.path);
  }

  /**
   * Stores a validated index together with the files that change with it, and caches the records.
   */
  async commit(
    manifest: LongProjectManifest,
    index: LongWorkspaceIndex,
    texts: Iterable<readonly [path: string, text: string]> = [],
    deletes: readonly string[] = [],
  ): Promise<void> {
    const { novel, indexText, manifestText } = this.serialize(manifest, index);
    const root = projectRootPath("long", manifest.id);
    const indexPath = manifest.workspaceIndexFile.path;
    const writes = new Map([
      ...texts,
      [indexPath, indexText],
      [PROJECT_MANIFEST_FILE, manifestText],
    ]);
    const versions = await this.access.transactions.commitLongProjectFiles(root, writes, deletes);
    const [ofManifest, ofIndex] = [versions.get(PROJECT_MANIFEST_FILE), versions.get(indexPath)];
    if (ofManifest === undefined || ofIndex === undefined) return;
    this.parsed.put(root, { novel, versions: { manifest: ofManifest, index: ofIndex } });
  }

  /** The records as they are stored with this validated index, and the texts of their files. */
  serialize(manifest: LongProjectManifest, index: LongWorkspaceIndex) {
    const novel = { manifest: followingIndex(manifest, index), index };
    const indexText = this.indexTexts.textOf(index);
    return { novel, indexText, manifestText: serializeJson(novel.manifest) };
  }

  /** So that the next write of this novel's index doesn't hold up typing. */
  async prepareWrite(projectId: string): Promise<void> {
    const { index } = await this.load(projectId);
    await this.indexTexts.prepare(index);
  }

  /** Caches records whose texts the caller has just written. It must still hold the work's queue. */
  async cacheWritten(novel: LoadedLongProject): Promise<void> {
    const root = projectRootPath("long", novel.manifest.id);
    // Without versions the next load reads the files; the write has succeeded all the same.
    const versions = await readFileVersions(this.access.backend, root).catch(() => undefined);
    if (versions) this.parsed.put(root, { novel, versions });
  }

  /**
   * Orders the folders with the cached novels first, since a cache that is too small would
   * otherwise evict each of them just before it is needed.
   */
  forOpeningAll(roots: readonly string[]): readonly string[] {
    this.parsed.reserve(roots.length);
    const cached = new Set(roots.filter((root) => this.parsed.peek(root)));
    return [...cached, ...roots.filter((root) => !cached.has(root))];
  }

  private async putAside(projectId: string, file: string): Promise<never> {
    const backup = await this.corruptBackup.move(projectFilePath("long", projectId, file));
    throw new Error(`Long project data was invalid and moved to ${backup}.`);
  }
}

/** The index's time is the novel's revision: the manifest repeats it. */
function followingIndex(
  manifest: LongProjectManifest,
  { updatedAt }: LongWorkspaceIndex,
): LongProjectManifest {
  return parse(LongProjectManifestSchema, {
    ...manifest,
    updatedAt,
    workspaceIndexFile: { ...manifest.workspaceIndexFile, updatedAt },
  });
}
