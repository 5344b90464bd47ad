/*
 * Draws one entry of an ordered list: optional leading content, title and texts on one side, four
 * action buttons on the other. The row holds no state and does not reorder anything; it reports
 * each press to its parent, which passes back the new position and `pending`. All four buttons are
 * disabled while a change is pending.
 */
import type { ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { spacing } from "@/ui/theme/design-tokens";
import { WorkspaceStructureActionButton } from "./action-button";
import { useStructureStyles } from "./styles";

interface StructureRowProps {
  readonly title: string;
  readonly description?: string;
  /**
   * Left out when undefined. An empty string would still take up a line here, unlike an empty
   * description, which is skipped.
   */
  readonly detail?: string;
  /**
   * Switches off the move that would leave the list. In a list of 3, index 0 cannot go up and
   * index 2 cannot go down; a sole entry is both first and last, so neither button works.
   */
  readonly position: { readonly first: boolean; readonly last: boolean };
  readonly pending: boolean;
  /** Before the title. */
  readonly leading?: ReactNode;
  /** For a disabled entry. */
  readonly dimmed?: boolean;
  /**
   * Blocks deletion alone; moving and editing stay available.
   */
  readonly deleteDisabled?: boolean;
  readonly onMove: (direction: "up" | "down") => void;
  readonly onEdit: () => void;
  readonly onDelete: () => void;
}

/** A list entry with move, edit and delete buttons. */
export function StructureRow({
  title,
  description = "",
  detail,
  position,
  pending,
  leading,
  dimmed = false,
  deleteDisabled = false,
  onMove,
  onEdit,
  onDelete,
}: StructureRowProps) {
  // The shared styles come first in each array, so the local layout can override them. In
  // `wideMain`, for example, the wider gap replaces the one from rowMain.
  const styles = useStructureStyles();
  return (
    <View style={[styles.row, layout.row, dimmed && styles.rowDisabled]}>
      <View style={[styles.rowMain, leading ? layout.wideMain : layout.main]}>
        {leading}
        <View style={styles.rowCopy}>
          <Text numberOfLines={2} style={styles.rowTitle}>
            {title}
          </Text>
          {description !== "" && (
            <Text numberOfLines={2} style={styles.rowDescription}>
              {description}
            </Text>
          )}
          {detail !== undefined && (
            <Text numberOfLines={1} style={styles.rowMeta}>
              {detail}
            </Text>
          )}
        </View>
      </View>
      <View style={[styles.rowActions, layout.actions]}>
        <WorkspaceStructureActionButton
          icon="chevron-up"
          label={`上移${title}`}
          disabled={pending || position.first}
          onPress={() => onMove("up")}
        />
        <WorkspaceStructureActionButton
          icon="chevron-down"
          label={`下移${title}`}
          disabled={pending || position.last}
          onPress={() => onMove("down")}
        />
        <WorkspaceStructureActionButton
          icon="edit"
          label={`编辑${title}`}
          disabled={pending}
          onPress={onEdit}
        />
        <WorkspaceStructureActionButton
          danger
          icon="trash"
          label={`删除${title}`}
          disabled={pending || deleteDisabled}
          onPress={onDelete}
        />
      </View>
    </View>
  );
}

/**
 * With leading content the text side asks for 220 instead of 100 before it shares a line, so the
 * buttons wrap sooner. The automatic left margin keeps them at the right edge on either line.
 */
const layout = StyleSheet.create({
  row: { flexDirection: "row", flexWrap: "wrap", alignItems: "center" },
  // Below this width the buttons wrap onto their own line.
  main: { flex: 1, flexBasis: 100 },
  wideMain: { flex: 1, flexBasis: 220, gap: spacing.md },
  actions: { marginLeft: "auto" },
});
