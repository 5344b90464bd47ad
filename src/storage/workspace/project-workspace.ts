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

export type ProjectWorkspaceOptions = ProjectBootstrapOptions &
  ProjectCreationOptions & {
    readonly documents: ProjectDocumentCoordinator;
    readonly libraries: CatalogCoordinator;
  };

/**
 * All works and libraries on the device.
 *
 * One queue orders everything that is done to them, by key: the catalog's or the session's first, and
 * within it a single work's or library's. Nothing waits for its own key or for an outer one.
 */
export class ProjectWorkspaceRepository {
  readonly documents: ProjectDocumentCoordinator;
  readonly libraries: CatalogCoordinator;

  constructor(private readonly options: ProjectWorkspaceOptions) {
    this.documents = options.documents;
    this.libraries = options.libraries;
  }

  bootstrap(): Promise<ProjectWorkspaceLoad> {
    return bootstrapProjectWorkspace(this.options);
  }

  createProject(template: NewProject): Promise<ProjectWorkspaceLoad> {
    return createWorkspaceProject(template, this.options, () => this.bootstrap());
  }

  reloadLongProject(
    projectId: string,
    selection: WorkspaceDocumentSelection | null,
  ): Promise<LongProjectReload> {
    const { longProjects, queue, documents } = this.options;
    const readDocument = (document: WorkspaceDocumentSelection) => documents.read(document);
    return reloadLongProject({ longProjects, queue, readDocument }, projectId, selection);
  }
}
