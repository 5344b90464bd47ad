/*
 * Shows the documents of a work as a tree whose branches open and close. The nested nodes and the
 * set of expanded ids are flattened into the rows that are open now, and `PickerRows` gets these
 * with a fixed row height. A toggle replaces the set, so the next render works out the rows anew,
 * while a choice leaves through `onSelect` as a document id.
 */
import { useRef, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { withToggledKey } from "@/ui/workspace/tree/expansion";
import { PickerRows } from "./picker-rows";
import {
  conversationStageExpansionIds,
  openStageRows,
  type StageNode,
  type StageRow,
} from "./stage-tree";
import { STAGE_ROW_HEIGHT, STAGE_ROW_ID_PREFIX, StageTreeNode } from "./stage-tree-node";
import { useRowKeys } from "./use-row-keys";

/** Whether the tree calls its documents stages or documents. */
export type StageTreeVariant = "stage" | "document";

/**
 * `item` names a single entry in the rows and in the empty text; `list` is the accessible name of
 * the whole tree.
 */
const WORDS = {
  stage: { item: "阶段", list: "可用阶段树" },
  document: { item: "文档", list: "本书文档目录" },
} as const;

interface ConversationContextPickerTreeProps {
  readonly nodes: readonly StageNode[];
  /** The tree is initially expanded down to this document. */
  readonly selectedId: string | null;
  readonly variant?: StageTreeVariant;
  readonly onSelect: (documentId: string) => void;
}

export function ConversationContextPickerTree({
  nodes,
  selectedId,
  variant = "stage",
  onSelect,
}: ConversationContextPickerTreeProps) {
  const styles = useStyles();
  // The initializer runs once, at mount. A later change of `selectedId` or `nodes` does not expand
  // anything, so a caller that needs this must remount the tree, for instance with a new `key`.
  const [expandedIds, setExpandedIds] = useState<ReadonlySet<string>>(
    () => new Set(conversationStageExpansionIds(nodes, selectedId)),
  );
  const rows = openStageRows(nodes, expandedIds);
  // Compares document ids, whereas expansion goes by node ids. It also finds the chosen index
  // among the open rows, which is -1 when the selected document lies in a closed branch.
  const isSelected = ({ node }: StageRow) => node.documentId === selectedId;
  const listRef = useRef<View>(null);
  useRowKeys(listRef, STAGE_ROW_ID_PREFIX);
  const toggle = (nodeId: string) => setExpandedIds(withToggledKey(expandedIds, nodeId));

  const words = WORDS[variant];
  // Has to stay below the hooks, which React needs to be called in the same order on each render.
  if (nodes.length === 0) return <EmptyStageTree itemLabel={words.item} />;
  return (
    <View ref={listRef} role="list" aria-label={words.list} style={styles.list}>
      <PickerRows
        rows={rows}
        rowHeight={STAGE_ROW_HEIGHT}
        chosenIndex={rows.findIndex(isSelected)}
        keyOf={({ node }) => node.id}
        renderRow={(row) => (
          <View role="listitem">
            <StageTreeNode
              row={row}
              itemLabel={words.item}
              selected={isSelected(row)}
              onSelect={onSelect}
              onToggleExpanded={toggle}
            />
          </View>
        )}
      />
    </View>
  );
}

function EmptyStageTree({ itemLabel }: { readonly itemLabel: string }) {
  const styles = useStyles();
  return <Text style={styles.empty}>{`当前书籍没有可选择的${itemLabel}。`}</Text>;
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    list: { flexGrow: 0, flexShrink: 1 },
    empty: {
      ...typography.caption,
      color: colors.muted,
      padding: spacing.xxl,
      textAlign: "center",
    },
  }),
);
