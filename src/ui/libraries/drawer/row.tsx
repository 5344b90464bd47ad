/*
 * Draws a single row of a library tree and works out, from the node's type and state, what a press
 * on it does. A node with children folds or unfolds, a library without children is selected, an
 * overview or entry is opened, and any other node is plain text that can't be pressed. The row
 * keeps no state of its own: expansion, selection and offset arrive as props, and presses go back
 * to the parent through callbacks. Rows that can be managed get a second button beside the
 * pressable area, so the two presses never nest.
 */
import { useRef } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { CatalogTreeNode } from "@/domain/catalog/trees";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { currentItemProps } from "@/ui/kit/controls/selection-props";
import { useTheme } from "@/ui/theme/provider";
import type { WorkspaceMenuAnchor } from "@/ui/workspace/projects/menu-position";
import { RowActionsButton } from "@/ui/workspace/tree/actions-button";
import { rowIndent, useTreeRowStyles } from "@/ui/workspace/tree/row-styles";
import { isLibraryText } from "./tree-rules";
import type { CatalogRow } from "./visible-rows";

export interface CatalogTreeEvents {
  /** An overview or an entry was pressed. */
  readonly onOpen: (node: CatalogTreeNode) => void;
  /** A library that is listed without its texts was pressed. */
  readonly onSelectLibrary: (node: CatalogTreeNode) => void;
  readonly onManage: (node: CatalogTreeNode, anchor: WorkspaceMenuAnchor) => void;
}

interface CatalogTreeNodeRowProps extends CatalogTreeEvents {
  readonly domain: CatalogDomain;
  readonly row: CatalogRow;
  readonly selected: boolean;
  /** Branches still expand and collapse. */
  readonly disabled: boolean;
  readonly onToggle: (nodeId: string) => void;
  /**
   * When undefined, no `onLayout` handler is attached at all.
   */
  readonly onRowLayout: ((row: View) => void) | undefined;
}

/**
 * Spread into both domains below, which then add just their own `library` and `entry` icons. `as
 * const` keeps the names as literal types instead of widening them to `string`.
 */
const COMMON_ICONS = {
  group: "folder",
  category: "folder",
  diagnostic: "alert",
  overview: "file",
} as const;

/**
 * The `Record` type makes the compiler demand an icon for every node type in both domains.
 */
const ICONS: Record<CatalogDomain, Record<CatalogTreeNode["nodeType"], IconName>> = {
  skill: { ...COMMON_ICONS, library: "library", entry: "sparkles" },
  material: { ...COMMON_ICONS, library: "archive", entry: "file" },
};

/** One row of a library tree, placed at its offset in the list. */
export function CatalogTreeNodeRow({
  domain,
  row: { node, depth, expanded, top },
  selected,
  disabled,
  onToggle,
  onOpen,
  onSelectLibrary,
  onManage,
  onRowLayout,
}: CatalogTreeNodeRowProps) {
  const { colors } = useTheme();
  const styles = useTreeRowStyles();
  const rowRef = useRef<View>(null);
  const { label, nodeType, unavailable } = node;
  // `expanded` is undefined for a node without children, so `false` still means a branch, one that
  // is folded.
  const isBranch = expanded !== undefined;
  const isLibrary = nodeType === "library";
  const isManageable = !unavailable && (isLibrary || nodeType === "entry");
  // The first value present wins: a read-only library with the category tag "剧情" shows "剧情", not
  // "只读".
  const tag = node.categoryTag ?? node.badge ?? (node.readOnly ? "只读" : undefined);

  // The order of the cases matters. A library that has children counts as a branch and toggles;
  // `onSelectLibrary` is reached just when its texts are left out. What remains, such as a
  // diagnostic or an empty category, ends as `false` and is drawn without a button.
  const press = isBranch
    ? { label: `${label}，${expanded ? "已展开" : "已折叠"}`, run: () => onToggle(node.id) }
    : isLibrary
      ? { label: `打开${label}智能体`, run: () => onSelectLibrary(node) }
      : isLibraryText(node) && {
          label: `打开${label}${node.readOnly ? "，只读" : ""}`,
          run: () => onOpen(node),
        };
  const isInert = disabled && !isBranch;
  // A row that could never be pressed is not dimmed merely because the tree is disabled.
  const isFaint = unavailable || (isInert && press !== false);

  const reportLayout = () => {
    if (rowRef.current) onRowLayout?.(rowRef.current);
  };

  const content = (
    <>
      <AppIcon
        name={ICONS[domain][nodeType]}
        size={18}
        color={unavailable ? colors.faint : selected ? colors.ink : colors.muted}
      />
      <Text
        numberOfLines={1}
        style={[
          styles.label,
          (isBranch || selected) && styles.selectedLabel,
          isFaint && styles.disabledLabel,
        ]}
      >
        {label}
      </Text>
      {tag !== undefined && <Text style={styles.badge}>{tag}</Text>}
      <View style={isManageable ? styles.chevron : styles.lastChevron}>
        {(isBranch || isLibrary) && (
          <AppIcon
            name={expanded ? "chevron-down" : "chevron-right"}
            size={15}
            color={colors.faint}
          />
        )}
      </View>
    </>
  );

  // `collapsable={false}` stops Android from flattening the view away, as `rowRef` has to point at
  // a real native view.
  return (
    <View
      ref={rowRef}
      collapsable={false}
      {...(onRowLayout && { onLayout: reportLayout })}
      style={[
        styles.row,
        layout.placed,
        { top },
        unavailable && styles.disabledRow,
        selected && styles.selectedRow,
      ]}
    >
      {press ? (
        <Pressable
          role="button"
          aria-label={press.label}
          aria-expanded={expanded}
          {...currentItemProps(selected)}
          disabled={isInert}
          onPress={press.run}
          style={({ pressed }) => [styles.pressable, rowIndent(depth), pressed && styles.pressed]}
        >
          {content}
        </Pressable>
      ) : (
        <View
          accessible
          accessibilityRole="text"
          aria-label={tag === undefined ? label : `${label}，${tag}`}
          style={[styles.pressable, rowIndent(depth)]}
        >
          {content}
        </View>
      )}
      {isManageable && (
        <RowActionsButton
          label={label}
          disabled={disabled}
          onOpen={(anchor) => onManage(node, anchor)}
        />
      )}
    </View>
  );
}

/**
 * Rows are taken out of the layout flow, so `top` alone places them and unrendered neighbours
 * don't shift them. The parent must therefore set its own height.
 */
const layout = StyleSheet.create({ placed: { position: "absolute", left: 0, right: 0 } });
