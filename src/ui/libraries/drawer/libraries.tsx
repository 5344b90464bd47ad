/*
 * Connects one domain's library tree in the store to the drawer's tree section. A preference
 * decides between the full tree and a compact one, and with it which row is marked and which
 * headings start open. Presses go out through the actions, and the layout of the current row is
 * reported to the drawer.
 */
import { useRef } from "react";
import { View } from "react-native";
import { openLibrarySelection } from "@/application/libraries/state";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { useAppStore } from "@/ui/app-store";
import { libraryTreeOf } from "@/ui/libraries/choices";
import { CatalogTreeSection } from "./section";
import {
  catalogTreeSelection,
  compactCatalogTree,
  expandedCatalogHeadings,
  findCatalogLibraryNode,
} from "./tree-rules";
import type { LibraryDrawerActions } from "./use-actions";

interface DrawerLibrariesProps {
  readonly domain: CatalogDomain;
  readonly disabled: boolean;
  readonly actions: LibraryDrawerActions;
  readonly onCurrentRowLayout: (row: View) => void;
}

/** The store's libraries of one domain, as a full or a compact tree. */
export function DrawerLibraries({
  domain,
  disabled,
  actions,
  onCurrentRowLayout,
}: DrawerLibrariesProps) {
  const showsDirectories = useAppStore((app) => app.preferences.expandSidebarDirectories);
  const tree = useAppStore((app) => libraryTreeOf(app, domain));
  const selection = useAppStore(openLibrarySelection);
  const topRef = useRef<View>(null);

  const holdsOpenLibrary = selection?.domain === domain;
  // Needed in the compact mode too, because its selectedId is the key of the section: when it
  // changes, the section is mounted anew and takes its default expansion again.
  const text = catalogTreeSelection(domain, tree, selection);
  const nodes = showsDirectories ? tree : compactCatalogTree(tree, domain);
  // Searched in the full tree, whichever form is shown.
  const library = holdsOpenLibrary ? findCatalogLibraryNode(tree, selection.libraryId) : undefined;
  // The full tree marks the row that catalogTreeSelection found, while the compact one marks the
  // row of the library, even when one of its entries is open.
  const selectedId = showsDirectories ? text.selectedId : library?.id;
  return (
    <View>
      {holdsOpenLibrary && selectedId === undefined && (
        // The open library has no row, so the drawer scrolls to the top of its section.
        <View
          ref={topRef}
          collapsable={false}
          onLayout={() => topRef.current && onCurrentRowLayout(topRef.current)}
        />
      )}
      <CatalogTreeSection
        key={text.selectedId} // the expansion follows a new selection
        domain={domain}
        nodes={nodes}
        selectedId={selectedId}
        defaultExpandedKeys={showsDirectories ? text.expandedKeys : expandedCatalogHeadings(nodes)}
        createDisabled={disabled}
        onCreate={(request) => void actions.create(request)}
        onOpen={(node) => void actions.openText(domain, node)}
        onSelectLibrary={(node) => void actions.openAssistant(domain, node)}
        onManage={(node, anchor) => void actions.manage(domain, node, anchor)}
        onSelectedRowLayout={onCurrentRowLayout}
      />
    </View>
  );
}
