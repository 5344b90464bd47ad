import { bookProjectManifestSchema } from "@/domain/books/manifest";
import { catalogProjectManifestSchema } from "@/domain/catalog/manifests";
import { type Schema, safeParse } from "@/domain/core/schema";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { TEXTS_COPIED_MARKER } from "@/storage/files/copied-texts";
import { CATALOG_PROJECT_PARENTS } from "@/storage/files/layout/catalog-paths";
import {
  CATALOG_PROJECTS_DIRECTORY,
  LONG_PROJECTS_DIRECTORY,
  PROJECT_AGENTS_FILE,
  PROJECT_MANIFEST_FILE,
} from "@/storage/files/layout/project-paths";
import { listWorkFolders } from "@/storage/files/layout/work-folders";
import { mapWithPauses } from "@/storage/files/map-concurrently";
import { jsonIn } from "@/storage/files/validated-json";
import type { SyncWriteBlock } from "@/storage/sync/write-block";
import type { FoundTexts } from "./found-texts";

const LIBRARY_PARENTS: readonly string[] = [
  CATALOG_PROJECT_PARENTS["material-library"],
  CATALOG_PROJECT_PARENTS["skill-library"],
];
type Structure = Readonly<Record<string, Schema<unknown>>>;
const LIBRARY_STRUCTURE: Structure = { [PROJECT_MANIFEST_FILE]: catalogProjectManifestSchema };
/** What must be whole for a work or library to open, by the folder that it is in. */
const STRUCTURES: Readonly<Record<string, Structure>> = {
  [CATALOG_PROJECTS_DIRECTORY]: { [PROJECT_MANIFEST_FILE]: bookProjectManifestSchema },
  [LONG_PROJECTS_DIRECTORY]: {
    [PROJECT_MANIFEST_FILE]: LongProjectManifestSchema,
    [LONG_WORKSPACE_INDEX_PATH]: canonicalLongWorkspaceIndexSchema,
  },
  ...Object.fromEntries(LIBRARY_PARENTS.map((parent) => [parent, LIBRARY_STRUCTURE])),
};
/** Where works keep other files than the author's texts. */
const OTHER_FOLDERS = new Set(["transactions", "agent", "mobile-legacy", "conversation-data"]);

export interface LostStructuresOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly syncBlock: SyncWriteBlock;
  readonly foundTexts: FoundTexts;
  /** The unique part of a new id. */
  createToken(): string;
}

/**
 * Works and libraries whose structure is damaged while their texts are whole. Their folders stay as they
 * are, since sync may bring the structure back; the author gets a copy of the texts as a short story.
 */
export class LostStructures {
  constructor(private readonly options: LostStructuresOptions) {}

  /**
   * Gives a warning for each folder whose texts were copied. `known` are those that open; `titles` are
   * those that other records have for the rest.
   */
  async copyTexts(
    known: ReadonlySet<string>,
    titles: ReadonlyMap<string, string>,
  ): Promise<readonly string[]> {
    const { backend, syncBlock } = this.options;
    const warnings: string[] = [];
    for (const [parent, structure] of Object.entries(STRUCTURES)) {
      const isLibrary = LIBRARY_PARENTS.includes(parent);
      for (const { name, path } of await listWorkFolders(backend, parent)) {
        if (known.has(path) || syncBlock.blocks(path)) continue;
        const marker = joinWorkspacePath(path, TEXTS_COPIED_MARKER);
        if ((await backend.exists(marker)) || !(await this.isDamaged(path, structure))) continue;
        // A library's folder has its title.
        const title = await this.copyFolder(path, titles.get(path) ?? (isLibrary ? name : null));
        if (title === null) continue;
        await this.options.writer.write(marker, "");
        warnings.push(
          `一部作品或资料库的结构文件已损坏，暂时无法打开；其中的文字已复制到新作品“${title}”。如果同步过，可在“双端同步”中采用远端，取回原来的结构。`,
        );
      }
    }
    return warnings;
  }

  /** Read anew: what the device failed to read before is not known to be damaged. */
  private async isDamaged(root: string, structure: Structure): Promise<boolean> {
    const { backend } = this.options;
    for (const [name, schema] of Object.entries(structure)) {
      const path = joinWorkspacePath(root, name);
      if (!(await backend.exists(path))) return true;
      if (!safeParse(schema, jsonIn(await backend.read(path))).success) return true;
    }
    return false;
  }

  /** Null when there is no text. */
  private async copyFolder(root: string, knownTitle: string | null): Promise<string | null> {
    const { backend, foundTexts, createToken } = this.options;
    const paths = (await this.textPaths(root)).sort(NUMBERED.compare);
    const texts = await mapWithPauses(paths, (path) => backend.read(path));
    const written = texts.filter((text) => /[^\s\0]/.test(text));
    if (written.length === 0) return null;
    const oldTitle = (await this.titleOf(root)) ?? knownTitle ?? "未知作品";
    return foundTexts.save(written, oldTitle, createToken());
  }

  private async textPaths(folder: string, isRoot = true): Promise<string[]> {
    const entries = await this.options.backend.listStrict(folder);
    const nested = await mapWithPauses(entries, async ({ name, path, kind }) => {
      if (name.startsWith(".") || (isRoot && OTHER_FOLDERS.has(name))) return [];
      if (kind === "directory") return this.textPaths(path, false);
      return name.endsWith(".md") && name !== PROJECT_AGENTS_FILE ? [path] : [];
    });
    return nested.flat();
  }

  /** Out of what is left of the manifest, which a scan may have renamed. */
  private async titleOf(root: string): Promise<string | null> {
    const { backend } = this.options;
    for (const { name, path } of await backend.listStrict(root)) {
      if (!name.startsWith(PROJECT_MANIFEST_FILE)) continue;
      const title = /"title":\s*"([^"\\]{1,200})"/.exec(await backend.read(path))?.[1];
      if (title) return title;
    }
    return null;
  }
}

const NUMBERED = new Intl.Collator("en", { numeric: true });
