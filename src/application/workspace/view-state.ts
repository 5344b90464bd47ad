/*
 * Turns what storage loaded into flat, read-only state for display. A fresh load replaces all of
 * it, a document switch keeps the trees and changes what is open, and a reloaded novel takes the
 * place of its old rows. The functions are pure: they build new objects and leave their input
 * alone, so untouched rows and trees keep their identity. Library state is derived separately, in
 * a single step from one snapshot.
 */
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import { type CatalogTreeNode, projectCatalogTrees } from "@/domain/catalog/trees";
import type { Conversation } from "@/domain/conversation/conversation";
import type { AppError } from "@/domain/core/app-error";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { toWorkspaceProjectSummary } from "@/domain/workspace/project-summaries";
import type { RecoveryWarning } from "@/domain/workspace/recovery-warning";
import type { WorkspaceCatalogSnapshot } from "@/domain/workspace/snapshots";
import type { LongProjectReload } from "@/storage/novels/reload";
import type {
  WorkspaceBootstrap,
  WorkspaceContentLoad,
  WorkspaceView,
} from "@/storage/workspace/loads";
import type { SelectedDocument } from "@/storage/workspace/projects/documents";

export type SaveState = "saved" | "unsaved" | "saving" | "error";

/** What the drawer and the editor show of the works. */
export interface WorkspaceViewState {
  /**
   * Null when the load carried no workspace, in which case the trees are empty too.
   */
  readonly workspaceCatalog: WorkspaceCatalogSnapshot | null;
  readonly workspaceTrees: readonly WorkspaceTreeNode[];
  /** Null for the text that is there before the first work. */
  readonly activeDocument: WorkspaceDocumentSelection | null;
}

/**
 * Loads without a workspace share this object. Its fields get spread into a new state, so the
 * empty tree list stays the same reference each time.
 */
export const EMPTY_WORKSPACE_VIEW_STATE: WorkspaceViewState = {
  workspaceCatalog: null,
  workspaceTrees: [],
  activeDocument: null,
};

/** An open document with its conversation, as it was just loaded. */
export interface LoadedContentState {
  readonly document: string;
  readonly conversation: Conversation;
  /** The conversation is an empty stand-in, which takes no messages and is never saved. */
  readonly isConversationUnreadable: boolean;
  /**
   * Each load or document switch sets this to "saved" and clears the error, so a failure shown for
   * the previous conversation doesn't carry over.
   */
  readonly conversationSaveState: SaveState;
  readonly conversationSaveError: AppError | null;
  readonly recoveryWarnings: readonly RecoveryWarning[];
}

function workspaceViewState(workspace?: WorkspaceView): WorkspaceViewState {
  if (!workspace) return EMPTY_WORKSPACE_VIEW_STATE;
  const { catalog, trees, activeDocument } = workspace;
  return { workspaceCatalog: catalog, workspaceTrees: trees, activeDocument };
}

/** For everything that was loaded anew: the start, a new work, a changed one. */
export function workspaceStateFromLoad(
  result: WorkspaceBootstrap | WorkspaceContentLoad,
): LoadedContentState & WorkspaceViewState {
  // The two halves have no field in common, so the order of the spreads doesn't matter.
  return { ...loadedContent(result), ...workspaceViewState(result.workspace) };
}

/** The works stay as they are shown; only what is open changes. */
export function workspaceStateFromDocumentSwitch(
  { session, active, recoveryWarnings }: SelectedDocument,
  { workspaceCatalog, workspaceTrees }: WorkspaceViewState,
): LoadedContentState & WorkspaceViewState {
  // Here `document` is an object with content and selection, while the state wants the bare text;
  // that is why the spread below overrides it.
  const { document } = active;
  // The catalog gets the new session along with the new selection, or it would still describe the
  // previous document. A null catalog stays null.
  return {
    ...loadedContent({ ...active, document: document.content, recoveryWarnings }),
    workspaceCatalog: workspaceCatalog && { ...workspaceCatalog, session },
    workspaceTrees,
    activeDocument: document.selection,
  };
}

/**
 * Fields are picked by name because callers pass wider objects, and a spread would carry their
 * extra fields into the state.
 */
function loadedContent(result: Omit<WorkspaceContentLoad, "workspace">): LoadedContentState {
  return {
    document: result.document,
    conversation: result.conversation,
    isConversationUnreadable: result.isConversationUnreadable,
    conversationSaveState: "saved",
    conversationSaveError: null,
    recoveryWarnings: result.recoveryWarnings,
  };
}

/** The shown works with one novel replaced, or null when the novel is not among them. */
export function mergeLongProjectReload(
  { workspaceCatalog: catalog, workspaceTrees: trees }: WorkspaceViewState,
  projectId: string,
  { summary, tree }: LongProjectReload,
): Pick<WorkspaceViewState, "workspaceCatalog" | "workspaceTrees"> | null {
  // Both halves of the reload must belong to the requested novel; a mismatch in either one gives
  // null.
  if (!catalog || summary.id !== projectId || tree.projectId !== projectId) return null;
  const { longProjects } = catalog.registry;
  // The novel has to stand in the trees, the project list and the registry alike. Replacing it in
  // only some of them would leave the three in disagreement.
  const isShown =
    trees.some((root) => root.projectId === projectId) &&
    catalog.projects.some(({ id }) => id === projectId) &&
    longProjects.projects.some(({ id }) => id === projectId);
  if (!isShown) return null;

  // Mapping keeps the order and number of rows; only the matching one is exchanged.
  const projects = longProjects.projects.map((row) => (row.id === projectId ? summary : row));
  // The registry takes the summary as it is, while the project list holds another form of it and
  // needs the conversion.
  return {
    workspaceTrees: trees.map((root) => (root.projectId === projectId ? tree : root)),
    workspaceCatalog: {
      ...catalog,
      projects: catalog.projects.map((project) =>
        project.id === projectId ? toWorkspaceProjectSummary(summary) : project,
      ),
      registry: { ...catalog.registry, longProjects: { ...longProjects, projects } },
    },
  };
}

export interface CatalogViewState {
  readonly catalogLibraries: CatalogLibrarySnapshot | null;
  readonly skillLibraryTree: readonly CatalogTreeNode[];
  readonly materialLibraryTree: readonly CatalogTreeNode[];
}

export const EMPTY_CATALOG_VIEW_STATE: CatalogViewState = {
  catalogLibraries: null,
  skillLibraryTree: [],
  materialLibraryTree: [],
};

export function catalogViewState(libraries?: CatalogLibrarySnapshot): CatalogViewState {
  if (!libraries) return EMPTY_CATALOG_VIEW_STATE;
  // Both trees come from the same snapshot that is stored beside them, so the three fields can't
  // drift apart.
  const { skills, materials } = projectCatalogTrees(libraries);
  return {
    catalogLibraries: libraries,
    skillLibraryTree: skills,
    materialLibraryTree: materials,
  };
}
