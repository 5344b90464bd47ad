import type { ReorderRequest } from "@/domain/core/lists/in-order";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { control } from "@/ui/theme/design-tokens";
import { type ExpandedKeys, getNodeExpansionKey, getProjectExpansionKey } from "./expansion";
import type { WorkspaceTreeProject } from "./projects";

/** Row heights are fixed, so that positions are known without rendering. */
export const NODE_ROW_HEIGHT = control.minimumTouchTarget;
export const PROJECT_ROW_HEIGHT = 48;

export interface RowPlace {
  readonly top: number;
  readonly height: number;
}

export interface TreeRow extends RowPlace {
  readonly id: string;
  readonly project: WorkspaceTreeProject;
  /** Null for the row of the work itself. */
  readonly node: WorkspaceTreeNode | null;
  readonly depth: number;
  /** Undefined for a row that can't be expanded. */
  readonly expansion?: { readonly key: string; readonly expanded: boolean } | undefined;
  /** Set for rows that can be reordered. */
  readonly order?: RowOrder | undefined;
}

export interface RowOrder {
  readonly siblings: readonly WorkspaceTreeNode[];
  readonly index: number;
}

/** An order that is being saved. Document ids are unique only within a work. */
export interface UnsavedOrder extends ReorderRequest {
  readonly projectId: string;
}

/** Flattens the expanded part of the tree; collapsed subtrees are not visited. */
export function visibleRows(
  projects: readonly WorkspaceTreeProject[],
  expanded: ExpandedKeys,
  unsavedOrder: UnsavedOrder | null = null,
): readonly TreeRow[] {
  const rows: TreeRow[] = [];
  let top = 0;

  const expansionOf = (children: readonly WorkspaceTreeNode[], keyOf: () => string) => {
    if (children.length === 0) return undefined;
    const key = keyOf();
    return { key, expanded: expanded.has(key) };
  };

  const addNodes = (
    project: WorkspaceTreeProject,
    nodes: readonly WorkspaceTreeNode[],
    depth: number,
    canReorder: boolean,
  ) => {
    const mayBeUnsaved = canReorder && unsavedOrder?.projectId === project.id;
    const siblings = mayBeUnsaved ? inUnsavedOrder(nodes, unsavedOrder) : nodes;
    siblings.forEach((node, index) => {
      const { id, children, reorderableChildren = false } = node;
      const expansion = expansionOf(children, () => getNodeExpansionKey(project.id, id));
      const order = canReorder ? { siblings, index } : undefined;
      rows.push({ id, project, node, depth, top, height: NODE_ROW_HEIGHT, expansion, order });
      top += NODE_ROW_HEIGHT;
      if (expansion?.expanded) {
        addNodes(project, children, depth + 1, reorderableChildren && children.length > 1);
      }
    });
  };

  for (const project of projects) {
    const { id, nodes } = project;
    const expansion = expansionOf(nodes, () => getProjectExpansionKey(id));
    rows.push({ id, project, node: null, depth: 0, top, height: PROJECT_ROW_HEIGHT, expansion });
    top += PROJECT_ROW_HEIGHT;
    if (expansion?.expanded) addNodes(project, nodes, 1, false);
  }
  return rows;
}

/** Applies the order optimistically while it is being saved. */
function inUnsavedOrder(
  nodes: readonly WorkspaceTreeNode[],
  unsaved: ReorderRequest,
): readonly WorkspaceTreeNode[] {
  if (nodes[0]?.document?.documentId !== unsaved.expectedDocumentIds[0]) return nodes;
  const byDocument = new Map(nodes.map((node) => [node.document?.documentId, node]));
  return unsaved.documentIds.flatMap((id) => byDocument.get(id) ?? []);
}

export function heightOf(rows: readonly RowPlace[]): number {
  const last = rows.at(-1);
  return last ? last.top + last.height : 0;
}

/** The rows that overlap a vertical range, by binary search. */
export function rowsBetween<Row extends RowPlace>(
  rows: readonly Row[],
  { top, bottom }: { readonly top: number; readonly bottom: number },
): readonly Row[] {
  return rows.slice(
    firstIndex(rows, (row) => row.top + row.height > top),
    firstIndex(rows, (row) => row.top >= bottom),
  );
}

/** Adds the rows that are rendered even out of view, such as the current and the dragged one. */
export function withRows<Row extends RowPlace>(
  near: readonly Row[],
  always: readonly (Row | null | undefined)[],
): readonly Row[] {
  const far = always.filter((row) => row != null).filter((row) => !near.includes(row));
  return far.length === 0 ? near : [...near, ...far].sort((a, b) => a.top - b.top);
}

/** The first index at which a monotonic predicate is true. */
function firstIndex(rows: readonly RowPlace[], predicate: (row: RowPlace) => boolean): number {
  let [low, high] = [0, rows.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    const row = rows[middle];
    if (row && predicate(row)) high = middle;
    else low = middle + 1;
  }
  return low;
}
