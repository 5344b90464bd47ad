import { useContext, useRef, useState } from "react";
import { AccessibilityInfo } from "react-native";
import { DragScrollContext } from "./drag-scroll";
import type { TreeEvents } from "./events";
import { reorderRequest } from "./reorder-rules";
import { type DrawnDrag, RowDrag } from "./row-drag";
import type { TreeRow, UnsavedOrder } from "./visible-rows";

interface ReorderingOptions extends Pick<TreeEvents, "onReorderDocuments" | "onReorderBlocked"> {
  readonly disabled: boolean;
}

/** How the author moves rows within their group, by hand or step by step, and what is saved of it. */
export function useReordering({
  disabled,
  onReorderDocuments,
  onReorderBlocked,
}: ReorderingOptions) {
  const scroll = useContext(DragScrollContext);
  const isSaving = useRef(false);
  const [unsavedOrder, setUnsavedOrder] = useState<UnsavedOrder | null>(null);
  const [drawnDrag, setDrawnDrag] = useState<DrawnDrag | null>(null);
  const [drag] = useState(() => new RowDrag(setDrawnDrag));
  const isInert = disabled || unsavedOrder !== null;

  const moveRow = async ({ project, order }: TreeRow, to: number) => {
    if (!order || !onReorderDocuments || isInert || isSaving.current) return;
    const request = reorderRequest(order.siblings, order.place, to);
    if (request === "passes-recorded") onReorderBlocked?.();
    if (request === null || request === "passes-recorded") return;
    isSaving.current = true; // at once: a second move may come before this one is drawn
    setUnsavedOrder({ ...request, projectId: project.id });
    try {
      await onReorderDocuments(project.id, project.workspaceType, request);
    } catch {
      // Whoever saves tells the author; the rows go back to the order that is stored.
    }
    isSaving.current = false;
    setUnsavedOrder(null);
  };

  const pickUp = (row: TreeRow, pageY: number) => {
    if (!row.order || !row.node || isInert) return;
    if (row.node.orderLocked) {
      onReorderBlocked?.();
      return;
    }
    const onDrop = (to: number) => void moveRow(row, to);
    drag.begin({ rowId: row.id, order: row.order, pageY, scroll, onDrop });
    AccessibilityInfo.announceForAccessibility(`已拿起${row.node.label}，上下拖动后松手排序。`);
  };

  return { unsavedOrder, isInert, drag, drawnDrag, moveRow, pickUp };
}
