/*
 * Turns a TreeRow, which is either a work or a node inside one, into the props of
 * WorkspaceTreeNode and puts the result at the row's top. It holds no state: selection, expansion,
 * order and drag offset come in as props, and taps, moves and drags leave through callbacks.
 * Reordering is offered only if the row has an order and the parent passes onMove.
 */
import { StyleSheet, View } from "react-native";
import { radii, spacing } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { WorkspaceMenuAnchor } from "@/ui/workspace/projects/menu-position";
import { workspaceTypeLabels } from "@/ui/workspace/projects/type-labels";
import type { TreeEvents } from "./events";
import { type RowOrdering, WorkspaceTreeNode } from "./node";
import { nodeIcon } from "./node-icon";
import { canMoveTo } from "./reordering/rules";
import type { TreeRow } from "./visible-rows";

interface PlacedRowProps extends Pick<TreeEvents, "onSelectNode" | "onOpenProjectActions"> {
  readonly row: TreeRow;
  readonly selected: boolean;
  readonly disabled: boolean;
  /** The row's vertical offset while it is dragged; otherwise undefined. */
  readonly dragOffset: number | undefined;
  /**
   * Receives the row's expansion key, not its id.
   */
  readonly onToggle: (key: string) => void;
  readonly onLayout: TreeEvents["onCurrentDocumentLayout"];
  /** Undefined where rows can't be reordered. */
  readonly onMove: ((row: TreeRow, to: number) => Promise<void>) | undefined;
  readonly onDragStart: (row: TreeRow, pageY: number) => void;
}

/** An absolutely positioned tree row; it re-renders only when its own props change. */
export function PlacedRow({
  row,
  selected,
  disabled,
  dragOffset,
  onToggle,
  onSelectNode,
  onOpenProjectActions,
  onLayout,
  onMove,
  onDragStart,
}: PlacedRowProps) {
  const styles = useStyles();
  // A null node means the row is the work itself, and its texts then come from the project.
  const { id, project, node, depth, top, expansion, order } = row;
  const documentId = node?.document?.documentId;

  /** A tap toggles a row that has children, and selects any other. */
  const press = () => {
    if (expansion) onToggle(expansion.key);
    else if (node) {
      // Leaves the key out when the node has no document, since NodeSelection declares it as
      // optional and not as possibly undefined.
      const document = documentId === undefined ? {} : { documentId };
      onSelectNode?.({ projectId: project.id, nodeId: node.id, ...document, node });
    }
  };
  // Mirrors the cases of press: a row whose tap would do nothing gets no handler, which makes it
  // inert. A work without an expansion is such a row.
  const canPress = expansion !== undefined || (node !== null && onSelectNode !== undefined);

  // Positions count among the siblings: at index 3, a step of -1 asks for position 2 and a step of
  // 1 for position 4. The flags ask canMoveTo about the same two places, so what is offered and
  // what is requested agree.
  const ordering: RowOrdering | undefined = order &&
    onMove && {
      locked: node?.orderLocked === true,
      canMoveUp: canMoveTo(order.siblings, order.index, order.index - 1),
      canMoveDown: canMoveTo(order.siblings, order.index, order.index + 1),
      onMove: (step) => void onMove(row, order.index + step),
      onLongPress: (pageY) => onDragStart(row, pageY),
    };

  // A node's own badge wins, and a missing or empty one gives way to the read-only mark. Only a
  // work's row gets a detail and a menu button.
  const shown = node
    ? {
        label: node.label,
        icon: nodeIcon(node),
        badge: node.badge || (node.readOnly ? "只读" : undefined),
      }
    : {
        label: project.title,
        icon: "book" as const,
        badge: workspaceTypeLabels[project.workspaceType],
        detail: project.detail,
        onOpenActions:
          onOpenProjectActions &&
          ((anchor: WorkspaceMenuAnchor) => {
            // The target carries the id and these two fields, without the work's nodes.
            const { title, workspaceType } = project;
            onOpenProjectActions({ projectId: project.id, title, workspaceType }, anchor);
          }),
      };

  // The offset is compared with undefined because 0 is a valid one: a held row that has not moved
  // yet must already look dragged.
  return (
    <View
      testID={order && `workspace-reorder-row-${id}`}
      style={[
        styles.place,
        { top },
        dragOffset !== undefined && [styles.dragged, { transform: [{ translateY: dragOffset }] }],
      ]}
    >
      <WorkspaceTreeNode
        {...shown}
        projectId={project.id}
        nodeId={id}
        depth={depth}
        selected={selected}
        expanded={expansion?.expanded}
        disabled={disabled}
        ordering={ordering}
        onPress={canPress ? press : undefined}
        onRowLayout={onLayout}
      />
    </View>
  );
}

/**
 * Absolute rows add nothing to their container's height, so the container can't rely on them for
 * its size. The higher zIndex draws the dragged row over its neighbours.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    place: { position: "absolute", left: 0, right: 0 },
    dragged: {
      zIndex: 2,
      left: spacing.lg, // keeps the drop indicator visible beside it
      margin: -1, // puts the border outside the row
      borderWidth: 1,
      borderColor: colors.primary,
      borderRadius: radii.sm,
      backgroundColor: colors.surfaceSelected,
    },
  }),
);
