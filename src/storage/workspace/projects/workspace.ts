/*
 * Ties together loading the workspace, creating works in it and reloading a single novel, mostly
 * by passing its own options on to functions that do the work. A start and a reload take the same
 * path and differ in the load kind and in the recovery of library files, which a reload leaves
 * out. Creation hands over a callback that stores the new work's selection in the session.
 */
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { recoveryWarning } from "@/domain/workspace/recovery-warning";
import type { LibraryFileAccess } from "@/storage/libraries/management/file-access";
import { type LongProjectReload, reloadLongProject } from "@/storage/novels/reload";
import type { CatalogCoordinator } from "@/storage/workspace/catalog-coordinator";
import { selectedSession } from "@/storage/workspace/session";
import {
  bootstrapProjectWorkspace,
  type ProjectBootstrapOptions,
  type ProjectWorkspaceLoad,
} from "./bootstrap";
import { createWorkspaceProject, type NewProject, type ProjectCreationOptions } from "./creation";
import type { ProjectDocumentCoordinator } from "./documents";

export type ProjectWorkspaceOptions = ProjectBootstrapOptions &
  ProjectCreationOptions & {
    readonly documents: ProjectDocumentCoordinator;
    readonly libraries: CatalogCoordinator;
    /**
     * Only `recover` is needed here, so anything with that one method will do.
     */
    readonly libraryFiles: Pick<LibraryFileAccess, "recover">;
  };

/**
 * All works and libraries on the device.
 *
 * One queue holds all their locks, by key. The catalog's or the session's key is taken first, then a
 * work's or a library's. The locks are not re-entrant.
 */
export class ProjectWorkspaceRepository {
  readonly documents: ProjectDocumentCoordinator;
  readonly libraries: CatalogCoordinator;

  constructor(private readonly options: ProjectWorkspaceOptions) {
    this.documents = options.documents;
    this.libraries = options.libraries;
  }

  async bootstrap(): Promise<ProjectWorkspaceLoad> {
    // Library files are recovered before the load, so that it doesn't start while an interrupted
    // change to them is still pending. A failure here rejects the whole start.
    const warnings = await this.options.libraryFiles.recover();
    const loaded = await bootstrapProjectWorkspace(this.options, "start");
    // The libraries' warnings come first and are converted; those of the load are taken as they
    // are.
    const recoveryWarnings = [...warnings.map(recoveryWarning), ...loaded.recoveryWarnings];
    return { ...loaded, recoveryWarnings };
  }

  reload(): Promise<ProjectWorkspaceLoad> {
    return bootstrapProjectWorkspace(this.options, "reload");
  }

  async createProject(template: NewProject): Promise<ProjectWorkspaceLoad> {
    await this.options.libraryFiles.recover();
    return createWorkspaceProject(template, this.options, async () => {
      // The selection has to be saved before the reload, or the load returned to the caller would
      // be made with the previous session.
      await this.storeSelection(template.initialDocument);
      return this.reload();
    });
  }

  /** Creates the work without loading the workspace. It is selected only when nothing else is. */
  async importLegacyV1(template: NewProject): Promise<void> {
    // Read before the work is created, so the decision rests on what was open beforehand.
    const open = await this.documents.currentSelection();
    await createWorkspaceProject(template, this.options, async () => {
      if (open === null) await this.storeSelection(template.initialDocument);
    });
  }

  reloadLongProject(
    projectId: string,
    selection: WorkspaceDocumentSelection | null,
  ): Promise<LongProjectReload> {
    const { longProjects, queue, documents } = this.options;
    // The arrow function keeps `read` bound to `documents`; passed as a bare method, it would lose
    // its `this`.
    const readDocument = (document: WorkspaceDocumentSelection) => documents.read(document);
    return reloadLongProject({ longProjects, queue, readDocument }, projectId, selection);
  }

  private async storeSelection(selection: WorkspaceDocumentSelection): Promise<void> {
    await this.options.sessions.save(selectedSession(selection, this.options.now()));
  }
}
