/*
 * Reads and changes the folders of libraries and groups. Scans, snapshots and single opens share
 * one object of known manifests, while creation goes to the creator and edits of a library's
 * content to the editor. A snapshot takes its manifests from a scan, opens only the registrations
 * that the scan didn't find, and sorts the results by the kind in the manifest. No list of
 * registrations is kept here, so callers pass in the ones that matter.
 */
import type {
  CreateCatalogEntryInput,
  CreateCatalogGroupInput,
  CreateCatalogLibraryInput,
  SaveCatalogEntryInput,
  SaveCatalogOverviewInput,
} from "@/domain/catalog/inputs";
import type {
  MaterialGroupManifest,
  MaterialLibraryManifest,
  SkillGroupManifest,
  SkillLibraryManifest,
} from "@/domain/catalog/manifests";
import type {
  CatalogLibrarySnapshot,
  CatalogProjectDiagnostic,
  CatalogProjectRegistration,
} from "@/domain/catalog/registrations";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import { CatalogProjectCreator } from "./creator";
import { CatalogLibraryEditor, type LibrarySyncBlock } from "./editor";
import {
  type KnownManifests,
  knownManifests,
  type OpenedCatalogProject,
  openCatalogProjectSafely,
} from "./opening";
import { type CatalogScan, type ScannedCatalogProject, scanCatalogProjects } from "./scan";
import type { LibraryFiles } from "./transactions/commit";

export interface CatalogProjectRepositoryOptions extends LibraryFiles {
  readonly syncBlock: LibrarySyncBlock;
  readonly createOperationId: CreateOperationId;
  now(): string;
}

/** The folders of libraries and groups. The registry decides which belong to the workspace. */
export class CatalogProjectRepository {
  private readonly options: CatalogProjectRepositoryOptions;
  /**
   * Made once from the backend and handed to scans and single opens alike, so both work with the
   * same object.
   */
  private readonly known: KnownManifests;
  private readonly creator: CatalogProjectCreator;
  private readonly editor: CatalogLibraryEditor;

  constructor(options: CatalogProjectRepositoryOptions) {
    this.options = options;
    this.known = knownManifests(options.backend);
    this.creator = new CatalogProjectCreator(options);
    this.editor = new CatalogLibraryEditor(options);
  }

  scan(): Promise<CatalogScan> {
    return scanCatalogProjects(this.options.backend, this.known);
  }

  /** Everything registered, in the order of the registry; what can't be opened as a diagnostic. */
  async loadSnapshot(
    registrations: readonly CatalogProjectRegistration[],
    revision: number,
    scan?: CatalogScan,
  ): Promise<CatalogLibrarySnapshot> {
    // A caller that has just scanned can pass the result in and save a second reading of the
    // folders. Its diagnostics may also concern folders that no registration names.
    const { projects, diagnostics } = scan ?? (await this.scan());
    // A manifest counts for a registration only when domain, id and path all agree. If the folder
    // now holds a project with another id, nothing is found here and the registration goes through
    // open instead.
    const found = new Map<string, OpenedCatalogProject>(
      projects.map(({ registration, manifest }) => [placeOf(registration), { manifest }]),
    );
    const materials: MaterialLibraryManifest[] = [];
    const materialGroups: MaterialGroupManifest[] = [];
    const skills: SkillLibraryManifest[] = [];
    const skillGroups: SkillGroupManifest[] = [];
    // A copy, since the loop adds to it and the scan may belong to the caller.
    const problems = [...diagnostics];

    // Only registrations fill the lists, so a project that the scan found but the registry doesn't
    // name is left out. They are handled one after another, which keeps each list in registry
    // order.
    for (const registration of registrations) {
      const { manifest, diagnostic } =
        found.get(placeOf(registration)) ?? (await this.open(registration));
      switch (manifest?.kind) {
        case "quillmere.material-library":
          materials.push(manifest);
          break;
        case "quillmere.material-group":
          materialGroups.push(manifest);
          break;
        case "quillmere.skill-library":
          skills.push(manifest);
          break;
        case "quillmere.skill-group":
          skillGroups.push(manifest);
          break;
        // Without a manifest the project is missing from the lists, and the snapshot goes on with
        // the others.
        case undefined:
          if (diagnostic) problems.push(diagnostic);
      }
    }
    // The time is that of this load, not of the last change. The revision is the caller's number,
    // passed through.
    return {
      schemaVersion: 1,
      revision,
      updatedAt: this.options.now(),
      materials,
      materialGroups,
      skills,
      skillGroups,
      projectDiagnostics: deduplicateDiagnostics(problems),
    };
  }

  createLibrary(input: CreateCatalogLibraryInput, id: string): Promise<ScannedCatalogProject> {
    return this.creator.createLibrary(input, id);
  }

  createGroup(input: CreateCatalogGroupInput, id: string): Promise<ScannedCatalogProject> {
    return this.creator.createGroup(input, id);
  }

  deleteCreatedProject(registration: CatalogProjectRegistration): Promise<void> {
    return this.creator.deleteCreatedProject(registration);
  }

  createEntry(
    registration: CatalogProjectRegistration,
    input: CreateCatalogEntryInput,
    entryId: string,
  ): Promise<void> {
    return this.editor.createEntry(registration, input, entryId);
  }

  saveOverview(
    registration: CatalogProjectRegistration,
    input: SaveCatalogOverviewInput,
  ): Promise<void> {
    return this.editor.saveOverview(registration, input);
  }

  saveEntry(registration: CatalogProjectRegistration, input: SaveCatalogEntryInput): Promise<void> {
    return this.editor.saveEntry(registration, input);
  }

  /**
   * Passes false where the scan passes true: here the id comes from a registration, there it is
   * only the folder's name.
   */
  open(registration: CatalogProjectRegistration): Promise<OpenedCatalogProject> {
    return openCatalogProjectSafely(this.options.backend, registration, false, this.known);
  }
}

/**
 * The NUL between the parts keeps them from running together: "a" with "bc" and "ab" with "c"
 * would otherwise give the same key.
 */
function placeOf({ domain, id, projectPath }: CatalogProjectRegistration): string {
  return `${domain}\0${id}\0${projectPath}`;
}

/** Keeps the latest diagnostic of each folder, at the position of the first. */
function deduplicateDiagnostics(
  diagnostics: readonly CatalogProjectDiagnostic[],
): readonly CatalogProjectDiagnostic[] {
  // A Map keeps a repeated key at its first position but with its last value, so scan A, scan B,
  // open A becomes open A, scan B. The key has no id, because a scan reports a folder under its
  // name and open under the registered id.
  const byFolder = new Map(
    diagnostics.map((diagnostic) => [
      `${diagnostic.domain}\0${diagnostic.projectPath}`,
      diagnostic,
    ]),
  );
  return [...byFolder.values()];
}
