/*
 * Lays out the drawer's scrolling content: the extra features, the works as a full or a compact
 * tree, and the two libraries. The store supplies the trees and the open document, while presses
 * go out through the callbacks in the props. The works tree and the libraries all receive the same
 * layout callback, through which the current row reaches the scroll view to be centred.
 */
import { isLibraryOpen } from "@/application/libraries/state";
import { useAppStore } from "@/ui/app-store";
import { DrawerLibraries } from "@/ui/libraries/drawer/libraries";
import type { LibraryDrawerActions } from "@/ui/libraries/drawer/use-actions";
import type { WorkspaceCreateRequest } from "@/ui/workspace/projects/create-menu";
import type { TreeEvents } from "@/ui/workspace/tree/events";
import { getDocumentExpansionKeys } from "@/ui/workspace/tree/expansion";
import { toWorkspaceTreeProjects } from "@/ui/workspace/tree/projects";
import { WorkspaceResourceTree } from "@/ui/workspace/tree/resource-tree";
import { WorkspaceDrawerCompactTree } from "./compact-tree";
import { type DrawerFeature, WorkspaceDrawerMoreFeatures } from "./more-features";
import { WorkspaceDrawerScroll } from "./scroll";
import { useDocumentReorder, useReorderBlockedNotice } from "./use-document-reorder";

interface DrawerWorksProps {
  readonly busy: boolean;
  readonly libraryActions: LibraryDrawerActions;
  readonly onCreateWorkspace: (request: WorkspaceCreateRequest) => void;
  readonly onOpenDocument: (projectId: string, documentId: string) => void;
  readonly onOpenFeature: (feature: DrawerFeature) => void;
  readonly onOpenWork: (projectId: string) => void;
  readonly onOpenProjectActions: TreeEvents["onOpenProjectActions"];
}

/** All works and libraries, as full or compact trees, scrolled to the open document. */
export function DrawerWorks({
  busy,
  libraryActions,
  onCreateWorkspace,
  onOpenDocument,
  onOpenFeature,
  onOpenWork,
  onOpenProjectActions,
}: DrawerWorksProps) {
  const showsDirectories = useAppStore((app) => app.preferences.expandSidebarDirectories);
  const trees = useAppStore((app) => app.workspaceTrees);
  const summaries = useAppStore((app) => app.workspaceCatalog?.projects);
  // While a library is open no work counts as current, so the works tree highlights nothing and
  // does not compete with the library for the row to centre.
  const current = useAppStore((app) => (isLibraryOpen(app) ? null : app.activeDocument));
  const projectId = current?.projectId;
  const documentId = current?.documentId;
  const saveOrder = useDocumentReorder();
  const showBlocked = useReorderBlockedNotice();

  // The catalog may not be there yet; the works are then built from the trees with no summaries.
  const works = toWorkspaceTreeProjects(trees, summaries ?? []);
  const openWork = works.find(({ id }) => id === projectId);
  // The keys of the branches that lead to the open document. Without an open work this is
  // undefined, and the prop is then left out altogether.
  const openKeys = openWork && getDocumentExpansionKeys(openWork.id, openWork.nodes, documentId);
  // What both trees take alike. They differ in what a press opens: a document in the full tree, a
  // whole work in the compact one.
  const shared = {
    projects: works,
    currentProjectId: projectId,
    disabled: busy,
    createDisabled: busy,
    onCreateWorkspace,
    onOpenProjectActions,
  };
  // The key changes with the kind of tree, which remounts the scroll view. That resets its
  // centring state, so the current row is centred anew in a tree whose rows lie elsewhere.
  return (
    <WorkspaceDrawerScroll key={String(showsDirectories)}>
      {(onCurrentRowLayout) => (
        <>
          <WorkspaceDrawerMoreFeatures onOpen={onOpenFeature} />
          {showsDirectories ? (
            <WorkspaceResourceTree
              {...shared}
              currentDocumentId={documentId}
              onSelectNode={(node) => {
                // Nodes without a document have nothing to open, so selecting them does nothing
                // here.
                if (node.documentId) onOpenDocument(node.projectId, node.documentId);
              }}
              onReorderDocuments={saveOrder}
              onReorderBlocked={showBlocked}
              onCurrentDocumentLayout={onCurrentRowLayout}
              {...(openKeys && { defaultExpandedKeys: openKeys })}
            />
          ) : (
            <WorkspaceDrawerCompactTree
              {...shared}
              onSelectProject={onOpenWork}
              onCurrentProjectLayout={onCurrentRowLayout}
            />
          )}
          {(["skill", "material"] as const).map((domain) => (
            <DrawerLibraries
              key={domain}
              domain={domain}
              disabled={busy}
              actions={libraryActions}
              onCurrentRowLayout={onCurrentRowLayout}
            />
          ))}
        </>
      )}
    </WorkspaceDrawerScroll>
  );
}
