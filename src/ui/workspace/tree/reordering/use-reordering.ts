/*
 * Turns a drag or a single step into one saved change of order. `startDrag` hands the row to a
 * `RowDrag`, which reports its progress into `dragState` and calls `moveRow` on the drop; single
 * steps call `moveRow` directly. `moveRow` publishes the new order as `unsavedOrder` while the
 * save runs, then clears it whether the save succeeded or failed. Until then the hook is inert, so
 * moves don't overlap.
 */
import { useContext, useRef, useState } from "react";
import { AccessibilityInfo } from "react-native";
import type { TreeEvents } from "@/ui/workspace/tree/events";
import type { TreeRow, UnsavedOrder } from "@/ui/workspace/tree/visible-rows";
import { DragScrollContext } from "./drag-scroll";
import { type DragState, RowDrag } from "./row-drag";
import { reorderRequest } from "./rules";

interface ReorderingOptions extends Pick<TreeEvents, "onReorderDocuments" | "onReorderBlocked"> {
  readonly disabled: boolean;
}

/** Reorders rows within their group, by drag or by single steps, and saves the new order. */
export function useReordering({
  disabled,
  onReorderDocuments,
  onReorderBlocked,
}: ReorderingOptions) {
  const scroll = useContext(DragScrollContext);
  const isSaving = useRef(false);
  const [unsavedOrder, setUnsavedOrder] = useState<UnsavedOrder | null>(null);
  const [dragState, setDragState] = useState<DragState | null>(null);
  // The initializer keeps one `RowDrag` for the component's lifetime. A new one on each render
  // would lose the running drag and its timer.
  const [drag] = useState(() => new RowDrag(setDragState));
  const isInert = disabled || unsavedOrder !== null;

  const moveRow = async ({ project, order }: TreeRow, to: number) => {
    if (!order || !onReorderDocuments || isInert || isSaving.current) return;
    // A step up from the first row asks for -1 and a step down from the last asks for the group's
    // length; both give null and end quietly below.
    const request = reorderRequest(order.siblings, order.index, to);
    if (request === "passes-recorded") onReorderBlocked?.();
    if (request === null || request === "passes-recorded") return;
    isSaving.current = true; // a ref, as a second move may come before the re-render
    setUnsavedOrder({ ...request, projectId: project.id });
    try {
      await onReorderDocuments(project.id, project.workspaceType, request);
    } catch {
      // `onReorderDocuments` reports the error; the rows return to the stored order.
    }
    isSaving.current = false;
    setUnsavedOrder(null);
  };

  const startDrag = (row: TreeRow, pageY: number) => {
    if (!row.order || !row.node || isInert) return;
    // Refuses a recorded row before it is picked up. An unrecorded row can still be refused at the
    // drop, when its way leads past a recorded one.
    if (row.node.orderLocked) {
      onReorderBlocked?.();
      return;
    }
    // Keeps the `moveRow` of the render in which the drag began, with the `isInert` of that time.
    // `isSaving` is a ref, so its value is read at the drop.
    const onDrop = (to: number) => void moveRow(row, to);
    drag.begin({ rowId: row.id, order: row.order, pageY, scroll, onDrop });
    AccessibilityInfo.announceForAccessibility(`已拿起${row.node.label}，上下拖动后松手排序。`);
  };

  return { unsavedOrder, isInert, drag, dragState, moveRow, startDrag };
}
