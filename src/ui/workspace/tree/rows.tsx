import { useEffect, useMemo, useRef } from "react";
import { StyleSheet, View } from "react-native";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { TreeEvents } from "./events";
import { type ExpandedKeys, nodeMatchesDocument } from "./expansion";
import { PlacedRow } from "./placed-row";
import type { WorkspaceTreeProject } from "./projects";
import type { DrawnDrag } from "./row-drag";
import { useListInput } from "./use-list-input";
import { useReordering } from "./use-reordering";
import { useVisibleSpan } from "./use-visible-span";
import { heightOf, NODE_ROW_HEIGHT, rowsBetween, type TreeRow, visibleRows } from "./visible-rows";

interface TreeRowsProps extends TreeEvents {
  readonly projects: readonly WorkspaceTreeProject[];
  readonly currentProjectId: string | undefined;
  readonly currentDocumentId: string | undefined;
  readonly expandedKeys: ExpandedKeys;
  readonly disabled: boolean;
  readonly onToggle: (key: string) => void;
}

/** The open part of the tree, of which only the rows near the view are drawn. */
export function TreeRows({
  projects,
  currentProjectId,
  currentDocumentId,
  expandedKeys,
  disabled,
  onToggle,
  onSelectNode,
  onOpenProjectActions,
  onCurrentDocumentLayout,
  onReorderDocuments,
  onReorderBlocked,
}: TreeRowsProps) {
  const styles = useStyles();
  const listRef = useRef<View>(null);
  const { unsavedOrder, isInert, drag, drawnDrag, moveRow, pickUp } = useReordering({
    disabled,
    onReorderDocuments,
    onReorderBlocked,
  });

  // By hand, since it matters: as long as these stay the same, no row is drawn anew by a drag.
  const rows = useMemo(
    () => visibleRows(projects, expandedKeys, unsavedOrder),
    [projects, expandedKeys, unsavedOrder],
  );
  const current = rows.find(
    ({ node, project }) =>
      node && project.id === currentProjectId && nodeMatchesDocument(node, currentDocumentId),
  );
  const held = drawnDrag && rows.find(({ id }) => id === drawnDrag.rowId);
  const span = useVisibleSpan(listRef, current?.top);
  const drawn = withRows(rowsBetween(rows, span), [current, held]);

  // A drag belongs to the order on which it began.
  const isOutdated = drawnDrag && (isInert || held?.order?.siblings !== drawnDrag.siblings);
  useEffect(() => {
    if (isOutdated) drag.cancel();
  }, [drag, isOutdated]);
  useEffect(() => () => drag.cancel(), [drag]);

  const listInput = useListInput(listRef, drag, (rowId, step) => {
    const row = rows.find(({ id }) => id === rowId);
    if (row?.order) void moveRow(row, row.order.place + step);
  });

  return (
    <View
      ref={listRef}
      testID="workspace-reorder-list"
      collapsable={false}
      style={{ height: heightOf(rows) }}
      {...listInput}
    >
      {drawn.map((row) => (
        <PlacedRow
          key={row.id}
          row={row}
          selected={row.node ? row === current : row.project.id === currentProjectId}
          disabled={isInert}
          carriedBy={row === held ? drawnDrag?.shift : undefined}
          onToggle={onToggle}
          onSelectNode={onSelectNode}
          onOpenProjectActions={onOpenProjectActions}
          onLayout={row === current ? onCurrentDocumentLayout : undefined}
          onMove={onReorderDocuments && moveRow}
          onPickUp={pickUp}
        />
      ))}
      {held && drawnDrag && drawnDrag.to !== drawnDrag.from && (
        <View style={[styles.landing, { top: landingLine(held, drawnDrag) }]} />
      )}
    </View>
  );
}

/** Some rows are drawn wherever they are: the open document's, and the one in the author's hand. */
function withRows(
  near: readonly TreeRow[],
  always: readonly (TreeRow | null | undefined)[],
): readonly TreeRow[] {
  const far = always.filter((row) => row != null).filter((row) => !near.includes(row));
  return far.length === 0 ? near : [...near, ...far].sort((a, b) => a.top - b.top);
}

/** The edge of the row whose place would be taken. */
function landingLine(held: TreeRow, { from, to }: DrawnDrag): number {
  const rowsDown = to - from + (to > from ? 1 : 0);
  return held.top + rowsDown * NODE_ROW_HEIGHT - 1;
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    landing: {
      position: "absolute",
      left: 0,
      right: 0,
      zIndex: 1,
      height: 2,
      backgroundColor: colors.primary,
      pointerEvents: "none",
    },
  }),
);
