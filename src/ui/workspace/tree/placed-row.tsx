import { StyleSheet, View } from "react-native";
import { radii, spacing } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { WorkspaceMenuAnchor } from "@/ui/workspace/projects/menu-position";
import { workspaceTypeLabels } from "@/ui/workspace/projects/type-labels";
import type { TreeEvents } from "./events";
import { type RowOrdering, WorkspaceTreeNode } from "./node";
import { nodeIcon } from "./node-icon";
import { canMoveTo } from "./reorder-rules";
import type { TreeRow } from "./visible-rows";

interface PlacedRowProps extends Pick<TreeEvents, "onSelectNode" | "onOpenProjectActions"> {
  readonly row: TreeRow;
  readonly selected: boolean;
  readonly disabled: boolean;
  /** How far the author has carried the row from its place; absent for a row that lies there. */
  readonly carriedBy: number | undefined;
  readonly onToggle: (key: string) => void;
  readonly onLayout: TreeEvents["onCurrentDocumentLayout"];
  /** Absent where nothing can be put in order. */
  readonly onMove: ((row: TreeRow, to: number) => Promise<void>) | undefined;
  readonly onPickUp: (row: TreeRow, pageY: number) => void;
}

/** A row at its place in the tree, drawn anew only when it changes itself. */
export function PlacedRow({
  row,
  selected,
  disabled,
  carriedBy,
  onToggle,
  onSelectNode,
  onOpenProjectActions,
  onLayout,
  onMove,
  onPickUp,
}: PlacedRowProps) {
  const styles = useStyles();
  const { id, project, node, depth, top, expansion, order } = row;
  const documentId = node?.document?.documentId;

  /** A tap opens or closes what has something below, and selects anything else. */
  const press = () => {
    if (expansion) onToggle(expansion.key);
    else if (node) {
      const document = documentId === undefined ? {} : { documentId };
      onSelectNode?.({ projectId: project.id, nodeId: node.id, ...document, node });
    }
  };
  const canPress = expansion !== undefined || (node !== null && onSelectNode !== undefined);

  const ordering: RowOrdering | undefined = order &&
    onMove && {
      locked: node?.orderLocked === true,
      canMoveUp: canMoveTo(order.siblings, order.place, order.place - 1),
      canMoveDown: canMoveTo(order.siblings, order.place, order.place + 1),
      onMove: (step) => void onMove(row, order.place + step),
      onLongPress: (pageY) => onPickUp(row, pageY),
    };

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
            const { title, workspaceType } = project;
            onOpenProjectActions({ projectId: project.id, title, workspaceType }, anchor);
          }),
      };

  return (
    <View
      testID={order && `workspace-reorder-row-${id}`}
      style={[
        styles.place,
        { top },
        carriedBy !== undefined && [styles.carried, { transform: [{ translateY: carriedBy }] }],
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

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    place: { position: "absolute", left: 0, right: 0 },
    carried: {
      zIndex: 2,
      left: spacing.lg, // the line that shows where it lands stays in sight beside it
      margin: -1, // the border lies around the row
      borderWidth: 1,
      borderColor: colors.primary,
      borderRadius: radii.sm,
      backgroundColor: colors.surfaceSelected,
    },
  }),
);
