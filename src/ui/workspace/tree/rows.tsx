/*
 * Draws only the rows near the visible part of the list and connects them to selection and
 * reordering. The expanded tree is flattened into rows with known positions, and any unsaved order
 * is already applied there. `useVisibleSpan` picks the stretch to render, `useReordering` supplies
 * the drag and the moves, and `useListInput` feeds touches or keys into them. Effects cancel a
 * drag that no longer fits the rows.
 */
import { useEffect, useMemo, useRef } from "react";
import { StyleSheet, View } from "react-native";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { TreeEvents } from "./events";
import { type ExpandedKeys, nodeMatchesDocument } from "./expansion";
import { PlacedRow } from "./placed-row";
import type { WorkspaceTreeProject } from "./projects";
import type { DragState } from "./reordering/row-drag";
import { useReordering } from "./reordering/use-reordering";
import { useListInput } from "./use-list-input";
import { useVisibleSpan } from "./use-visible-span";
import {
  heightOf,
  NODE_ROW_HEIGHT,
  rowsBetween,
  type TreeRow,
  visibleRows,
  withRows,
} from "./visible-rows";

interface TreeRowsProps extends TreeEvents {
  readonly projects: readonly WorkspaceTreeProject[];
  readonly currentProjectId: string | undefined;
  readonly currentDocumentId: string | undefined;
  readonly expandedKeys: ExpandedKeys;
  readonly disabled: boolean;
  readonly onToggle: (key: string) => void;
}

/** The expanded part of the tree, virtualized. */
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
  const { unsavedOrder, isInert, drag, dragState, moveRow, startDrag } = useReordering({
    disabled,
    onReorderDocuments,
    onReorderBlocked,
  });

  // Memoized explicitly: with stable rows, a drag re-renders only the dragged one.
  const rows = useMemo(
    () => visibleRows(projects, expandedKeys, unsavedOrder),
    [projects, expandedKeys, unsavedOrder],
  );
  // Rows of works have no node and are skipped here; they are marked as selected by project id
  // instead.
  const current = rows.find(
    ({ node, project }) =>
      node && project.id === currentProjectId && nodeMatchesDocument(node, currentDocumentId),
  );
  // Null without a drag, but undefined when the dragged row has left the list, for example because
  // its group was collapsed.
  const dragged = dragState && rows.find(({ id }) => id === dragState.rowId);
  const span = useVisibleSpan(listRef, current?.top);
  // The current and the dragged row are added even when they lie outside the span. The dragged row
  // would otherwise unmount once the list has scrolled far enough from its original position.
  const rendered = withRows(rowsBetween(rows, span), [current, dragged]);

  // Cancel a drag when its group changes or the tree is disabled.
  const isOutdated = dragState && (isInert || dragged?.order?.siblings !== dragState.siblings);
  // Siblings are compared by identity, so a rebuilt group ends the drag, as does a missing row:
  // `from` and `to` are indexes into the old group. Cancelling sets state and stops the timer, so
  // it belongs in an effect and not in the render.
  useEffect(() => {
    if (isOutdated) drag.cancel();
  }, [drag, isOutdated]);
  // On unmounting, stops the interval and ends the controller's drag, which nothing else would do.
  useEffect(() => () => drag.cancel(), [drag]);

  const listInput = useListInput(listRef, drag, (rowId, step) => {
    const row = rows.find(({ id }) => id === rowId);
    // The sum may be -1 or the group's length at either end; `reorderRequest` gives null for both,
    // so nothing is saved.
    if (row?.order) void moveRow(row, row.order.index + step);
  });

  // The container takes the height of all rows, rendered or not, so the scroll range doesn't
  // change with the span.
  return (
    <View
      ref={listRef}
      testID="workspace-reorder-list"
      collapsable={false}
      style={{ height: heightOf(rows) }}
      {...listInput}
    >
      {rendered.map((row) => (
        <PlacedRow
          key={row.id}
          row={row}
          selected={row.node ? row === current : row.project.id === currentProjectId}
          disabled={isInert}
          dragOffset={row === dragged ? dragState?.shift : undefined}
          onToggle={onToggle}
          onSelectNode={onSelectNode}
          onOpenProjectActions={onOpenProjectActions}
          onLayout={row === current ? onCurrentDocumentLayout : undefined}
          onMove={onReorderDocuments && moveRow}
          onDragStart={startDrag}
        />
      ))}
      {dragged && dragState && dragState.to !== dragState.from && (
        <View style={[styles.dropIndicator, { top: dropIndicatorTop(dragged, dragState) }]} />
      )}
    </View>
  );
}

/** The position of the drop indicator. */
function dropIndicatorTop(dragged: TreeRow, { from, to }: DragState): number {
  // A row moved down lands below the row at `to`, so the line belongs at that row's lower edge,
  // one row further. From 2 to 4 gives 3 rows down; from 2 to 0 gives -2, the upper edge of row 0.
  const rowsDown = to - from + (to > from ? 1 : 0);
  // The line is 2 high, so -1 centres it on the boundary between two rows.
  return dragged.top + rowsDown * NODE_ROW_HEIGHT - 1;
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    dropIndicator: {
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
