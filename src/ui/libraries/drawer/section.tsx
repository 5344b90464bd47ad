/*
 * Shows the libraries of one domain under a heading with a create menu, or a hint when there are
 * none. The section owns the set of expanded keys and adds to it when new libraries arrive. The
 * inner list flattens nodes and keys into placed rows, then mounts those in the visible span
 * together with the selected one. Toggles travel back up from a row to change the set, which
 * produces a new list of rows.
 */
import { useRef, useState } from "react";
import { View } from "react-native";
import type { CreateCatalogLibraryInput } from "@/domain/catalog/inputs";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { CatalogTreeNode } from "@/domain/catalog/trees";
import { LIBRARY_WORDS } from "@/ui/libraries/choices";
import { EmptyTree } from "@/ui/workspace/tree/empty";
import { type ExpandedKeys, withKeys, withToggledKey } from "@/ui/workspace/tree/expansion";
import { WorkspaceTreeSection } from "@/ui/workspace/tree/section";
import { useVisibleSpan } from "@/ui/workspace/tree/use-visible-span";
import { heightOf, rowsBetween, withRows } from "@/ui/workspace/tree/visible-rows";
import { CatalogCreateMenu } from "./create-menu";
import { type CatalogTreeEvents, CatalogTreeNodeRow } from "./row";
import { headingsOfNewLibraries } from "./tree-rules";
import { visibleCatalogRows } from "./visible-rows";

interface CatalogTreeProps extends CatalogTreeEvents {
  readonly domain: CatalogDomain;
  readonly nodes: readonly CatalogTreeNode[];
  readonly selectedId: string | undefined;
  /**
   * Called for one row at most, the first whose node has `selectedId`.
   */
  readonly onSelectedRowLayout: (row: View) => void;
}

interface CatalogTreeSectionProps extends CatalogTreeProps {
  /** Read once, when the section is mounted. */
  readonly defaultExpandedKeys: readonly string[];
  /** Disables the rows' actions too. */
  readonly createDisabled: boolean;
  readonly onCreate: (request: CreateCatalogLibraryInput) => void;
}

/** The drawer's section of skill libraries or of material libraries. */
export function CatalogTreeSection({
  defaultExpandedKeys,
  createDisabled,
  onCreate,
  ...tree
}: CatalogTreeSectionProps) {
  const [expandedKeys, setExpandedKeys] = useState<ExpandedKeys>(new Set(defaultExpandedKeys));
  // The nodes of the previous render, kept to tell which libraries are new.
  const [shownNodes, setShownNodes] = useState(tree.nodes);
  // Setting state while rendering makes React run this component again before it paints, so a new
  // library doesn't first appear under a folded heading. Storing the new array is what ends the
  // repetition, since the arrays are compared by identity.
  if (shownNodes !== tree.nodes) {
    setShownNodes(tree.nodes);
    setExpandedKeys(withKeys(expandedKeys, headingsOfNewLibraries(shownNodes, tree.nodes)));
  }
  const heading = LIBRARY_WORDS[tree.domain].library;
  return (
    <WorkspaceTreeSection
      label={heading}
      action={
        <CatalogCreateMenu domain={tree.domain} disabled={createDisabled} onCreate={onCreate} />
      }
    >
      {tree.nodes.length === 0 ? (
        <EmptyTree title={`还没有${heading}`} hint="使用加号创建库。" />
      ) : (
        <CatalogRows
          {...tree}
          expandedKeys={expandedKeys}
          disabled={createDisabled}
          onToggle={(nodeId) => setExpandedKeys((keys) => withToggledKey(keys, nodeId))}
        />
      )}
    </WorkspaceTreeSection>
  );
}

interface CatalogRowsProps extends CatalogTreeProps {
  readonly expandedKeys: ExpandedKeys;
  readonly disabled: boolean;
  readonly onToggle: (nodeId: string) => void;
}

/** Virtualized, as a library may hold thousands of entries. */
function CatalogRows({
  nodes,
  expandedKeys,
  selectedId,
  onSelectedRowLayout,
  ...shared
}: CatalogRowsProps) {
  const listRef = useRef<View>(null);
  // Every unfolded row is computed, even far outside the view, because offsets and total height
  // depend on the count of rows.
  const rows = visibleCatalogRows(nodes, expandedKeys);
  // A library in two groups gives two rows with one id. `find` takes the upper one for scrolling
  // and layout, while both are drawn as selected.
  const current = rows.find(({ node }) => node.id === selectedId);
  const span = useVisibleSpan(listRef, current?.top);
  // The rows are positioned absolutely and give the container no height, so it is set from the
  // full list. `current` is passed in besides the span because a row can report its layout only
  // while it is mounted.
  return (
    <View ref={listRef} collapsable={false} style={{ height: heightOf(rows) }}>
      {withRows(rowsBetween(rows, span), [current]).map((row) => (
        <CatalogTreeNodeRow
          {...shared}
          key={row.key}
          row={row}
          selected={row.node.id === selectedId}
          onRowLayout={row === current ? onSelectedRowLayout : undefined}
        />
      ))}
    </View>
  );
}
