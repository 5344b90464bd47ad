import type { CatalogTreeNode } from "@/domain/catalog/trees";
import type { ExpandedKeys } from "@/ui/workspace/tree/expansion";
import { NODE_ROW_HEIGHT, type RowPlace } from "@/ui/workspace/tree/visible-rows";

export interface CatalogRow extends RowPlace {
  /** The path of positions, as a library that is in two groups appears twice with one id. */
  readonly key: string;
  readonly node: CatalogTreeNode;
  readonly depth: number;
  /** Undefined for a row without children. */
  readonly expanded: boolean | undefined;
}

/** Flattens the expanded part of a library tree. */
export function visibleCatalogRows(
  nodes: readonly CatalogTreeNode[],
  expandedKeys: ExpandedKeys,
): readonly CatalogRow[] {
  const rows: CatalogRow[] = [];
  const add = (siblings: readonly CatalogTreeNode[], parentKey: string, depth: number) =>
    siblings.forEach((node, index) => {
      const key = `${parentKey}/${index}`;
      const expanded = node.children.length > 0 ? expandedKeys.has(node.id) : undefined;
      const top = rows.length * NODE_ROW_HEIGHT;
      rows.push({ key, node, depth, expanded, top, height: NODE_ROW_HEIGHT });
      if (expanded) add(node.children, key, depth + 1);
    });
  add(nodes, "", 0);
  return rows;
}
