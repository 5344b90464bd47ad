/*
 * Draws one row of a flattened stage tree and turns a press into one of two events. A group
 * reports its node id to be expanded or collapsed; a document reports its document id to be
 * selected. Selection and expansion both come in through props, so the row changes only after the
 * caller has updated them. The helpers below word the label and hint for screen readers.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { currentItemProps } from "@/ui/kit/controls/selection-props";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { StageNode, StageRow } from "./stage-tree";

/**
 * Used as an exact height in the row style, not a minimum, so the position of a row follows from
 * its index.
 */
export const STAGE_ROW_HEIGHT = control.minimumTouchTarget;
/**
 * Followed by the node's id, this is the row's testID; code that looks rows up needs the same
 * prefix.
 */
export const STAGE_ROW_ID_PREFIX = "conversation-stage-tree-node-";
/** Deeper rows are not indented further, to leave space for their labels. */
const DEEPEST_INDENT = 6;

interface StageTreeNodeProps {
  readonly row: StageRow;
  /** What a document is called here: "阶段" or "文档". */
  readonly itemLabel: string;
  readonly selected: boolean;
  readonly onSelect: (documentId: string) => void;
  readonly onToggleExpanded: (nodeId: string) => void;
}

/** One group or document in a picker. */
export function StageTreeNode({
  row: { node, depth, expanded },
  itemLabel,
  selected,
  onSelect,
  onToggleExpanded,
}: StageTreeNodeProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // The two ids are not interchangeable: id names the node in the tree and drives expansion,
  // documentId names what a selection opens.
  const { id, documentId } = node;
  const isGroup = node.nodeType === "group";
  // A group whose expanded is null has no children to show, and a document node without a document
  // id has nothing to open, so neither can be pressed.
  const disabled = isGroup ? expanded === null : documentId === undefined;
  // The check for undefined matches the disabled rule above and narrows the type for onSelect.
  const press = () => {
    if (isGroup) onToggleExpanded(id);
    else if (documentId !== undefined) onSelect(documentId);
  };
  return (
    <Pressable
      testID={STAGE_ROW_ID_PREFIX + id}
      {...(isGroup
        ? { role: "button", "aria-expanded": expanded === true, ...currentItemProps(selected) }
        : { role: "radio", "aria-checked": selected })}
      aria-label={spokenLabel(node, itemLabel)}
      accessibilityHint={isGroup ? toggleHint(expanded) : `轻点两下选择${itemLabel}`}
      disabled={disabled}
      onPress={press}
      style={({ pressed }) => [
        styles.row,
        { paddingLeft: spacing.sm + spacing.lg * Math.min(depth, DEEPEST_INDENT) },
        selected && styles.selected,
        pressed && styles.pressed,
      ]}
    >
      <View style={styles.chevron}>
        {expanded !== null && (
          <AppIcon
            name={expanded ? "chevron-down" : "chevron-right"}
            size={14}
            color={expanded ? colors.ink : colors.faint}
          />
        )}
      </View>
      <View style={[styles.iconFrame, selected && styles.selectedFrame]}>
        <AppIcon
          name={isGroup ? "folder" : "file"}
          size={17}
          color={selected ? colors.primary : colors.muted}
        />
      </View>
      <Text numberOfLines={1} style={[styles.label, (isGroup || selected) && styles.strongLabel]}>
        {node.label}
      </Text>
      {(isGroup || node.readOnly) && (
        <Text style={styles.mark}>{isGroup ? node.documentCount.toLocaleString() : "只读"}</Text>
      )}
      {selected && <AppIcon name="check" size={17} color={colors.primary} />}
    </Pressable>
  );
}

/**
 * A group labelled "正文" with 40 documents and the item "阶段" is read as "正文，40 个阶段"; a read-only
 * document is read as its label and "只读". A read-only group is announced as such too, although its
 * visible mark shows just the count.
 */
function spokenLabel({ label, nodeType, documentCount, readOnly }: StageNode, item: string) {
  const count = nodeType === "group" && `${documentCount} 个${item}`;
  return [label, count, readOnly && "只读"].filter(Boolean).join("，");
}

/**
 * Names what the next press will do, so an expanded group gets the hint to collapse. A group that
 * can't be expanded gets no hint.
 */
function toggleHint(expanded: boolean | null): string | undefined {
  if (expanded === null) return undefined;
  return expanded ? "轻点两下折叠" : "轻点两下展开";
}

/**
 * The chevron column keeps its width of 16 when it is empty, so the icons of groups and documents
 * at one depth line up. The indent is set on the row itself, because it depends on the depth: a
 * row at depth 8 starts where one at depth 6 does.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      height: STAGE_ROW_HEIGHT,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xs,
      paddingRight: spacing.md,
      borderRadius: radii.sm,
    },
    selected: { backgroundColor: colors.primarySoft },
    pressed: { backgroundColor: colors.surfaceHover },
    chevron: { width: 16, alignItems: "center" },
    iconFrame: {
      width: 32,
      height: 32,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.sm,
      backgroundColor: colors.surfaceMuted,
    },
    selectedFrame: { backgroundColor: colors.surface },
    label: { ...typography.caption, fontSize: 13, flex: 1, color: colors.muted },
    strongLabel: { color: colors.ink, fontWeight: "600" },
    mark: { ...typography.micro, color: colors.faint },
  }),
);
