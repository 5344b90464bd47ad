/*
 * Turns the input for a new library or group into a complete first manifest and puts it on disk as
 * a folder of its own. The title gives the folder name, numbered if a sibling already has it. The
 * manifest is written into a staging folder, and a single move then makes the project appear in
 * its final place. The caller gets back the manifest with a matching registration, which is not
 * stored here. The same staging area serves to take a project away again.
 */
import type { CreateCatalogGroupInput, CreateCatalogLibraryInput } from "@/domain/catalog/inputs";
import type { CatalogProjectDomain } from "@/domain/catalog/kinds";
import {
  type CatalogProjectManifest,
  catalogProjectManifestSchema,
} from "@/domain/catalog/manifests";
import type { CatalogProjectRegistration } from "@/domain/catalog/registrations";
import { QuillmereError } from "@/domain/core/app-error";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import {
  CATALOG_KIND_DOMAIN,
  CATALOG_PROJECT_PARENTS,
  CATALOG_STAGING_DIRECTORY,
  catalogEntriesPath,
  catalogManifestPath,
} from "@/storage/files/layout/catalog-paths";
import { type CreateOperationId, safeSuffix } from "@/storage/files/operation-ids";
import {
  catalogDirectoryNameWithSuffix,
  MAX_NAMING_ATTEMPTS,
  sanitizeCatalogDirectoryName,
} from "./catalog-names";
import type { ScannedCatalogProject } from "./scan";

export interface CatalogProjectCreatorOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly createOperationId: CreateOperationId;
  now(): string;
}

/** Makes libraries and groups: whole in a staging folder first, then in their place in one step. */
export class CatalogProjectCreator {
  private readonly options: CatalogProjectCreatorOptions;

  constructor(options: CatalogProjectCreatorOptions) {
    this.options = options;
  }

  createLibrary(input: CreateCatalogLibraryInput, id: string): Promise<ScannedCatalogProject> {
    return this.create(newLibrary(input, id, this.options.now()));
  }

  createGroup(input: CreateCatalogGroupInput, id: string): Promise<ScannedCatalogProject> {
    return this.create(newGroup(input, id, this.options.now()));
  }

  /**
   * Rolls back a new project. It is renamed first, or half a library would be reported at every
   * start.
   */
  async deleteCreatedProject({ projectPath }: CatalogProjectRegistration): Promise<void> {
    // The move empties the project's place; if the delete after it fails, the caller gets that
    // error although the project is already gone from there.
    const staged = this.stagingFolder();
    await this.options.backend.move(projectPath, staged);
    await this.options.backend.delete(staged);
  }

  private async create(manifest: CatalogProjectManifest): Promise<ScannedCatalogProject> {
    const { id, title, createdAt: registeredAt } = manifest;
    const domain = CATALOG_KIND_DOMAIN[manifest.kind];
    const projectPath = await this.availableProjectPath(domain, title);
    await this.createStagedProject(projectPath, manifest);
    // The registration repeats the manifest's id and creation time, so the two agree from the
    // start.
    return { manifest, registration: { id, domain, projectPath, registeredAt } };
  }

  private async availableProjectPath(domain: CatalogProjectDomain, title: string): Promise<string> {
    const parent = CATALOG_PROJECT_PARENTS[domain];
    const siblings = await this.options.backend.list(parent);
    // Some devices that share these folders take "A" and "a" for one name.
    const taken = new Set(siblings.map(({ name }) => name.toLowerCase()));
    const name = sanitizeCatalogDirectoryName(title);
    // With "Notes" already there, the title "notes" fails at attempt 1, which adds no suffix, and
    // gets "notes-2" at attempt 2. Files count as siblings too, since every listed name is
    // compared.
    for (let attempt = 1; attempt < MAX_NAMING_ATTEMPTS; attempt += 1) {
      const free = catalogDirectoryNameWithSuffix(name, attempt);
      if (!taken.has(free.toLowerCase())) return joinWorkspacePath(parent, free);
    }
    throw new QuillmereError("storage", "无法为库项目分配唯一文件夹名称。");
  }

  private async createStagedProject(
    projectPath: string,
    manifest: CatalogProjectManifest,
  ): Promise<void> {
    const { backend, writer } = this.options;
    // The listing may be out of date by now, so the place is checked again. This happens before
    // anything is staged, so a refusal leaves nothing to clean up.
    if (await backend.exists(projectPath)) {
      throw new QuillmereError("storage", "技能库或素材库文件夹已存在。");
    }
    const staged = this.stagingFolder();
    try {
      // Only libraries have entries; groups have members instead. A new library's list is empty,
      // so no entry file would bring this folder into being.
      if ("entries" in manifest) await backend.ensureDirectory(catalogEntriesPath(staged));
      await writer.writeJson(catalogManifestPath(staged), manifest, catalogProjectManifestSchema);
      // This must stay the last step: until it succeeds, nothing exists at the project's path.
      await backend.move(staged, projectPath);
    } catch (failure) {
      await backend.delete(staged).catch(() => {}); // the next start removes what is left
      // The clean-up swallows its own error, so the caller sees the failure that stopped the
      // creation.
      throw failure;
    }
  }

  private stagingFolder(): string {
    // Each call takes a fresh operation id, so callers must keep the returned path and not ask for
    // it twice.
    const name = `project-${safeSuffix(this.options.createOperationId())}`;
    return joinWorkspacePath(CATALOG_STAGING_DIRECTORY, name);
  }
}

function newLibrary(
  input: CreateCatalogLibraryInput,
  id: string,
  createdAt: string,
): CatalogProjectManifest {
  const { title, libraryType, overview = "" } = input;
  const common = { ...newProject(id, title, createdAt), overview, entries: [] };
  if (input.domain === "material") {
    // Left-out genres become empty strings, so the manifest has both fields in any case.
    const { materialKind, parentGenre = "", subGenre = "" } = input;
    return {
      ...common,
      kind: "quillmere.material-library",
      materialType: libraryType,
      materialKind,
      parentGenre: parentGenre.trim(),
      subGenre: subGenre.trim(),
    };
  }
  const { skillKind, isBuiltin = false } = input;
  return {
    ...common,
    kind: "quillmere.skill-library",
    skillType: libraryType,
    skillKind,
    isBuiltin,
  };
}

function newGroup(
  input: CreateCatalogGroupInput,
  id: string,
  createdAt: string,
): CatalogProjectManifest {
  const common = newProject(id, input.title, createdAt);
  return input.domain === "material"
    ? { ...common, kind: "quillmere.material-group", members: input.members ?? {} }
    : { ...common, kind: "quillmere.skill-group", members: input.members ?? {} };
}

function newProject(id: string, title: string, createdAt: string) {
  // The first change raises revision 0. Both times come from one reading of the clock, so an
  // untouched project has equal ones.
  return { schemaVersion: 1 as const, revision: 0, id, title, createdAt, updatedAt: createdAt };
}
