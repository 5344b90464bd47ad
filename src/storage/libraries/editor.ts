/*
 * Applies changes to a library that already exists: a new entry, a new text for an entry, or a new
 * overview. Each change opens the library through the same series of checks, derives the next
 * manifest from what was read, and writes that manifest last. Entry texts live in files of their
 * own, so changes to them touch two files; if the manifest cannot be written, the text file is
 * removed or put back. Nothing is cached between calls.
 */
import type {
  CreateCatalogEntryInput,
  SaveCatalogEntryInput,
  SaveCatalogOverviewInput,
} from "@/domain/catalog/inputs";
import type { CatalogProjectRegistration } from "@/domain/catalog/registrations";
import { QuillmereError } from "@/domain/core/app-error";
import { serializeJson } from "@/domain/core/text/json-text";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import {
  CATALOG_ENTRIES_DIRECTORY,
  CATALOG_KIND_DOMAIN,
  catalogManifestPath,
  catalogProjectEntryPath,
} from "@/storage/files/layout/catalog-paths";
import {
  catalogEntryFileNameWithSuffix,
  MAX_NAMING_ATTEMPTS,
  sanitizeCatalogEntryFileStem,
} from "./catalog-names";
import { isBuiltinLibrary, type LibraryManifest, nextManifest, withEntryChanged } from "./manifest";
import { openCatalogProjectSafely } from "./opening";
import { formatNewSkillEntryMarkdown } from "./skill-entry-text";
import { type LibraryFiles, recoverCatalogLibraryTransaction } from "./transactions/commit";

export interface CatalogLibraryEditorOptions extends LibraryFiles {
  readonly syncBlock: LibrarySyncBlock;
  now(): string;
}

export interface LibrarySyncBlock {
  /** Refuses a project that device sync has left half written. */
  assertWritable(projectPath: string): void;
}

/** What every change names: the library, and the revision that the author saw. */
interface ChangeRequest {
  readonly domain: "material" | "skill";
  /**
   * Without it the comparison is skipped and the change applies to whichever revision is found.
   */
  readonly expectedRevision?: number;
}

/**
 * Changes the overview and the entries of libraries; each change raises the manifest's revision.
 */
export class CatalogLibraryEditor {
  private readonly options: CatalogLibraryEditorOptions;

  constructor(options: CatalogLibraryEditorOptions) {
    this.options = options;
  }

  async createEntry(
    registration: CatalogProjectRegistration,
    input: CreateCatalogEntryInput,
    id: string,
  ): Promise<void> {
    const { backend, writer } = this.options;
    const library = await this.openForChange(registration, input);
    const { title, stageId, content } = input;
    const path = await this.availableEntryPath(registration, library, id);
    const now = this.options.now();
    const entry = { id, title, path, stageId, createdAt: now, updatedAt: now };
    // Built before anything is written, so a failure up to here leaves the library as it was.
    const next = nextManifest(library, now, { entries: [...library.entries, entry] });

    const file = catalogProjectEntryPath(registration, path);
    const isSkill = library.kind === "quillmere.skill-library";
    // A skill's file is composed from title, overview and content, while a material's file holds
    // the content as given.
    const text = isSkill ? formatNewSkillEntryMarkdown(title, library.overview, content) : content;
    // The text goes first, so that the manifest does not list an entry whose file was never
    // written.
    await writer.write(file, text);
    try {
      await this.writeManifest(registration, next);
    } catch (failure) {
      if (await this.isUnlisted(registration, id)) await backend.delete(file).catch(() => {});
      throw failure;
    }
  }

  async saveOverview(
    registration: CatalogProjectRegistration,
    input: SaveCatalogOverviewInput,
  ): Promise<void> {
    const library = await this.openForChange(registration, input);
    // The overview is kept in the manifest itself, so one write is the whole change and there is
    // nothing to roll back.
    const next = nextManifest(library, this.options.now(), { overview: input.content });
    await this.writeManifest(registration, next);
  }

  async saveEntry(
    registration: CatalogProjectRegistration,
    input: SaveCatalogEntryInput,
  ): Promise<void> {
    const { backend, writer } = this.options;
    const library = await this.openForChange(registration, input);
    const saved = library.entries.find(({ id }) => id === input.entryId);
    if (!saved) throw new QuillmereError("storage", "要保存的库条目不存在。");
    const now = this.options.now();
    const next = nextManifest(
      library,
      now,
      withEntryChanged(library, saved.id, { updatedAt: now }),
    );

    const file = catalogProjectEntryPath(registration, saved.path);
    // Kept in memory for the case that the manifest write fails after the text has been replaced.
    const formerText = await backend.read(file);
    await writer.write(file, input.content);
    try {
      await this.writeManifest(registration, next);
    } catch (failure) {
      await writer.write(file, formerText).catch(() => {
        // Text and manifest may now disagree, so this gets its own message, with the manifest's
        // failure as the cause.
        throw new QuillmereError("storage", "库条目更新失败，且无法恢复原正文。", {
          cause: failure,
        });
      });
      throw failure;
    }
  }

  private async openForChange(
    registration: CatalogProjectRegistration,
    { domain, expectedRevision }: ChangeRequest,
  ): Promise<LibraryManifest> {
    // Recovery comes before reading, so the checks below and the change itself start from the
    // state it leaves.
    await recoverCatalogLibraryTransaction(this.options, registration.projectPath);
    const { manifest } = await openCatalogProjectSafely(this.options.backend, registration);
    // Groups have no entries and are refused here just like a manifest that could not be opened.
    if (!manifest || !("entries" in manifest)) {
      throw new QuillmereError("storage", "技能库或素材库已不可用。");
    }
    // A request for "skill" needs a kind that maps to "skill-library"; a material library fails
    // here.
    if (CATALOG_KIND_DOMAIN[manifest.kind] !== `${domain}-library`) {
      throw new QuillmereError("storage", "库类型与保存请求不匹配。");
    }
    if (isBuiltinLibrary(manifest)) {
      throw new QuillmereError("storage", "内置技能库是只读内容。");
    }
    this.options.syncBlock.assertWritable(registration.projectPath);
    // If the author saw revision 4 and the manifest is at 5, saving would overwrite a change they
    // have not seen.
    if (expectedRevision !== undefined && expectedRevision !== manifest.revision) {
      throw new QuillmereError("storage", "技能库或素材库已在其他位置更新，请刷新后重试。");
    }
    return manifest;
  }

  private async availableEntryPath(
    registration: CatalogProjectRegistration,
    { entries }: LibraryManifest,
    id: string,
  ): Promise<string> {
    const listed = new Set(entries.map(({ path }) => path));
    const stem = sanitizeCatalogEntryFileStem(id);
    for (let attempt = 1; attempt < MAX_NAMING_ATTEMPTS; attempt += 1) {
      const name = catalogEntryFileNameWithSuffix(stem, attempt);
      const path = joinWorkspacePath(CATALOG_ENTRIES_DIRECTORY, name);
      const file = catalogProjectEntryPath(registration, path);
      // Both checks are needed: a listed path stays taken even if its file is gone, and a file
      // that no entry lists must not be overwritten. If "entry.md" is taken, "entry-2.md" is next.
      if (!listed.has(path) && !(await this.options.backend.exists(file))) return path;
    }
    throw new QuillmereError("storage", "无法为库条目分配唯一 Markdown 文件名。");
  }

  private async writeManifest(
    { projectPath }: CatalogProjectRegistration,
    manifest: LibraryManifest,
  ): Promise<void> {
    await this.options.writer.write(catalogManifestPath(projectPath), serializeJson(manifest));
  }

  /** A write that failed may have landed all the same, and then the library needs the entry's file. */
  private async isUnlisted(registration: CatalogProjectRegistration, id: string): Promise<boolean> {
    const { manifest } = await openCatalogProjectSafely(this.options.backend, registration);
    // A manifest that could not be opened counts as no proof, so the answer is false and the file
    // stays.
    return (
      manifest !== undefined &&
      "entries" in manifest &&
      manifest.entries.every((entry) => entry.id !== id)
    );
  }
}
