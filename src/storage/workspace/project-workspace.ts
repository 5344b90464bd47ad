import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { type LongProjectReload, reloadLongProject } from "@/storage/novels/reload";
import type { CatalogCoordinator } from "./catalog-coordinator";
import {
  bootstrapProjectWorkspace,
  type ProjectBootstrapOptions,
  type ProjectWorkspaceLoad,
} from "./project-bootstrap";
import {
  createWorkspaceProject,
  type NewProject,
  type ProjectCreationOptions,
} from "./project-creation";
import type { ProjectDocumentCoordinator } from "./project-documents";
import { selectedSession } from "./session";

export type ProjectWorkspaceOptions = ProjectBootstrapOptions &
  ProjectCreationOptions & {
    readonly documents: ProjectDocumentCoordinator;
    readonly libraries: CatalogCoordinator;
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

  bootstrap(): Promise<ProjectWorkspaceLoad> {
    return bootstrapProjectWorkspace(this.options, "start");
  }

  reload(): Promise<ProjectWorkspaceLoad> {
    return bootstrapProjectWorkspace(this.options, "reload");
  }

  createProject(template: NewProject): Promise<ProjectWorkspaceLoad> {
    return createWorkspaceProject(template, this.options, async () => {
      await this.storeSelection(template.initialDocument);
      return this.reload();
    });
  }

  /** Creates the work without loading the workspace. It is selected only when nothing else is. */
  async importLegacyV1(template: NewProject): Promise<void> {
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
    const readDocument = (document: WorkspaceDocumentSelection) => documents.read(document);
    return reloadLongProject({ longProjects, queue, readDocument }, projectId, selection);
  }

  private async storeSelection(selection: WorkspaceDocumentSelection): Promise<void> {
    await this.options.sessions.save(selectedSession(selection, this.options.now()));
  }
}
