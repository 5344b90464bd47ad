/*
 * Draws a single row and forwards what happens on it, keeping no state of its own. The optional
 * props decide what the row can do: without onPress it is inert, with ordering it takes long
 * presses and offers move actions, and with onOpenActions it gets a menu button beside the
 * pressable part. The accessibility hint and actions are derived from the same props, so
 * reordering is also possible without a drag.
 */
import { useRef } from "react";
import { type AccessibilityActionEvent, Pressable, Text, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { currentItemProps } from "@/ui/kit/controls/selection-props";
import { useTheme } from "@/ui/theme/provider";
import type { WorkspaceMenuAnchor } from "@/ui/workspace/projects/menu-position";
import { RowActionsButton } from "./actions-button";
import { rowIndent, useTreeRowStyles } from "./row-styles";

interface WorkspaceTreeNodeProps {
  readonly projectId: string;
  /** The work's own id for the row of the work itself. */
  readonly nodeId: string;
  readonly label: string;
  readonly icon: IconName;
  readonly badge?: string | undefined;
  /** Only in the accessibility label. */
  readonly detail?: string | undefined;
  readonly depth?: number;
  readonly selected?: boolean;
  /** Undefined for a row that can't be expanded. */
  readonly expanded?: boolean | undefined;
  readonly disabled?: boolean;
  readonly ordering?: RowOrdering | undefined;
  /**
   * Without it the row is drawn as disabled, offers no move actions, and its menu button is
   * disabled too.
   */
  readonly onPress?: (() => void) | undefined;
  readonly onOpenActions?: ((anchor: WorkspaceMenuAnchor) => void) | undefined;
  /** Called with the row whenever it is laid out. */
  readonly onRowLayout?: ((row: View) => void) | undefined;
}

/** A row's reordering state and callbacks. */
export interface RowOrdering {
  /**
   * Changes only the spoken hint; whether the row can move is told by the two flags below.
   */
  readonly locked: boolean;
  readonly canMoveUp: boolean;
  readonly canMoveDown: boolean;
  /**
   * A step of -1 moves the row up by one place, 1 moves it down.
   */
  readonly onMove: (step: -1 | 1) => void;
  /**
   * Receives the finger's vertical position at the moment the long press is recognised.
   */
  readonly onLongPress: (pageY: number) => void;
}

export const ROW_ID_PREFIX = "workspace-tree-node-";
const LONG_PRESS_MS = 350;

/** One row of the drawer's tree: a work, a group or a document. */
export function WorkspaceTreeNode({
  projectId,
  nodeId,
  label,
  icon,
  badge,
  detail,
  depth = 0,
  selected = false,
  expanded,
  disabled = false,
  ordering,
  onPress,
  onOpenActions,
  onRowLayout,
}: WorkspaceTreeNodeProps) {
  const { colors } = useTheme();
  const styles = useTreeRowStyles();
  // Handed to onRowLayout. The view is marked as not collapsable, because Android may otherwise
  // flatten it away and leave nothing to measure.
  const rowRef = useRef<View>(null);
  // No prop marks a work's row; it is recognised by the two ids being equal.
  const isWork = nodeId === projectId;
  const isInert = disabled || !onPress;
  // A work without an expansion state is entered rather than unfolded. It still shows a chevron,
  // which always points right, and has a hint of its own.
  const opensWork = isWork && expanded === undefined;

  // Any name other than moveUp counts as a move down, which holds as long as moveActions offers
  // just these two.
  const performAction = ({ nativeEvent }: AccessibilityActionEvent) =>
    ordering?.onMove(nativeEvent.actionName === "moveUp" ? -1 : 1);
  const reportLayout = () => {
    if (rowRef.current) onRowLayout?.(rowRef.current);
  };

  return (
    <View
      ref={rowRef}
      collapsable={false}
      {...(onRowLayout && { onLayout: reportLayout })}
      style={[
        styles.row,
        isWork && styles.workRow,
        isInert && styles.disabledRow,
        selected && styles.selectedRow,
      ]}
    >
      <Pressable
        id={nodeId}
        testID={`${ROW_ID_PREFIX}${projectId}-${nodeId}`}
        role="button"
        aria-label={[label, badge, detail].filter(Boolean).join("，")}
        {...currentItemProps(selected)}
        aria-expanded={expanded}
        accessibilityHint={hintFor({ ordering, opensWork, expanded })}
        accessibilityActions={isInert ? [] : moveActions(ordering)}
        onAccessibilityAction={isInert ? undefined : performAction}
        disabled={isInert}
        delayLongPress={LONG_PRESS_MS}
        onPress={onPress}
        {...(ordering && {
          // Pressable drops the tap once a long-press handler has fired. Rows without ordering
          // therefore get no handler and still react when held for long.
          onLongPress: ({ nativeEvent }) => ordering.onLongPress(nativeEvent.pageY),
        })}
        style={({ pressed }) => [styles.pressable, rowIndent(depth), pressed && styles.pressed]}
      >
        <AppIcon name={icon} size={16} color={selected ? colors.ink : colors.muted} />
        <Text
          numberOfLines={1}
          style={[
            styles.label,
            isWork && styles.workLabel,
            selected && styles.selectedLabel,
            isInert && styles.disabledLabel,
          ]}
        >
          {label}
        </Text>
        {badge && <Text style={styles.badge}>{badge}</Text>}
        <View style={onOpenActions ? styles.chevron : styles.lastChevron}>
          {(expanded !== undefined || opensWork) && (
            <AppIcon
              name={expanded ? "chevron-down" : "chevron-right"}
              size={14}
              color={selected ? colors.ink : colors.faint}
            />
          )}
        </View>
      </Pressable>
      {onOpenActions && (
        <RowActionsButton label={label} disabled={isInert} onOpen={onOpenActions} />
      )}
    </View>
  );
}

interface HintedRow {
  readonly ordering: RowOrdering | undefined;
  readonly opensWork: boolean;
  readonly expanded: boolean | undefined;
}

/**
 * The first matching case wins. A locked row has an ordering as well, so it must be tested before
 * the general ordering case, or its hint would promise dragging.
 */
function hintFor({ ordering, opensWork, expanded }: HintedRow): string {
  if (ordering?.locked) return "轻点两下打开；已写入连续性账本，章节位置固定";
  if (ordering) return "轻点打开，长按后上下拖动排序；也可使用上移或下移动作";
  if (opensWork) return "轻点两下进入作品智能体";
  // Past this line the row can be expanded, so false means collapsed and not missing.
  if (expanded === undefined) return "轻点两下打开";
  return expanded ? "轻点两下折叠" : "轻点两下展开";
}

/**
 * The names are what performAction receives back; the labels are for the screen reader. With
 * canMoveUp false and canMoveDown true only moveDown is offered, and without an ordering the list
 * is empty.
 */
function moveActions(ordering: RowOrdering | undefined) {
  return [
    ...(ordering?.canMoveUp ? [{ name: "moveUp", label: "上移" }] : []),
    ...(ordering?.canMoveDown ? [{ name: "moveDown", label: "下移" }] : []),
  ];
}
