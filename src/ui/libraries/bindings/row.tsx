/*
 * Draws one library as a checkbox with its facts and a short description, and below it a preview
 * of entries that can be unfolded. Whether the row is ticked or locked comes from outside, and a
 * press reports the group's binding. The preview keeps its own open state and has its own button,
 * separate from the checkbox, so it can be opened without toggling the library and even when the
 * checkbox is disabled.
 */
import { useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { introductionLine } from "@/domain/catalog/introduction-line";
import type { AgentResourceLibraryBinding } from "@/domain/catalog/resource-bindings";
import { textStart } from "@/domain/core/text/cut-text";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { categoryLabel } from "./filter";
import type { AgentResourceLibraryGroup } from "./rules";

interface ResourceLibraryRowProps {
  readonly group: AgentResourceLibraryGroup;
  readonly checked: boolean;
  /**
   * Takes precedence over everything else: a locked row can be neither ticked nor unticked.
   */
  readonly locked: boolean;
  readonly onToggle: (binding: AgentResourceLibraryBinding) => void;
}

/**
 * Applies to the unfolded preview; the entry count in the row is that of the whole group.
 */
const PREVIEWED_ENTRIES = 3;
/** More than two lines can show; an overview may have 40,000 characters to lay out. */
const DESCRIPTION_LENGTH = 400;

/**
 * The description is cut before `introductionLine` gets it, so that a long overview isn't
 * processed in full for two lines of text. An empty one takes no space.
 */
export function ResourceLibraryRow({ group, checked, locked, onToggle }: ResourceLibraryRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const { binding, libraryTitle, description, entryCount, selectable } = group;
  // A library that is gone stays enabled while it is ticked, as this is the way to remove its
  // binding. Once unticked it can't be ticked again: with `selectable` false, `checked` true gives
  // an enabled row and `checked` false a disabled one.
  const disabled = locked || (!selectable && !checked);
  // Shared by the visible line and the spoken label, so that both tell the same. The label adds
  // that a library is unavailable, the visible line that it is ticked.
  const facts = [categoryLabel(binding.domain, binding.kind), `${entryCount} 个条目`];
  return (
    <View style={[styles.row, checked && styles.checkedRow, disabled && styles.disabledRow]}>
      <Pressable
        role="checkbox"
        aria-label={[libraryTitle, ...facts, ...(selectable ? [] : ["当前不可用"])].join("，")}
        aria-checked={checked}
        disabled={disabled}
        onPress={() => onToggle(binding)}
        style={styles.choice}
      >
        <View style={[styles.box, checked && styles.checkedBox]}>
          {checked && <AppIcon name="check" size={14} color={colors.onNeutral} />}
        </View>
        <View style={styles.texts}>
          <Text numberOfLines={2} style={styles.title}>
            {libraryTitle}
          </Text>
          <Text style={styles.detail}>{[...facts, ...(checked ? ["已选"] : [])].join(" · ")}</Text>
          {description !== "" && (
            <Text numberOfLines={2} style={styles.detail}>
              {introductionLine(textStart(description, DESCRIPTION_LENGTH))}
            </Text>
          )}
          {!selectable && (
            <Text style={[styles.detail, styles.warning]}>来源当前不可用；可取消已有绑定。</Text>
          )}
        </View>
      </Pressable>
      {group.descriptors.length > 0 && <EntryPreview group={group} />}
    </View>
  );
}

/**
 * Used only for groups with at least one descriptor, so the unfolded list isn't empty.
 */
function EntryPreview({ group }: { readonly group: AgentResourceLibraryGroup }) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Belongs to this row's mount: a row that the filter takes out and brings back is folded again.
  const [expanded, setExpanded] = useState(false);
  // The note below compares this list with `entryCount`, which can exceed the known descriptors.
  // With 9 entries and 2 descriptors, 2 are listed and the note appears; with 2 and 2 it doesn't.
  // An entry without an introduction shows its title alone, as the empty part is filtered out
  // before joining.
  const entries = group.descriptors.slice(0, PREVIEWED_ENTRIES);
  return (
    <>
      <Pressable
        role="button"
        aria-label={`${group.libraryTitle}的条目预览`}
        aria-expanded={expanded}
        onPress={() => setExpanded(!expanded)}
        style={styles.previewButton}
      >
        <Text style={styles.detail}>{expanded ? "收起条目预览" : "查看条目预览"}</Text>
        <AppIcon name={expanded ? "chevron-up" : "chevron-down"} size={14} color={colors.faint} />
      </Pressable>
      {expanded && (
        <View style={styles.preview}>
          {entries.map(({ runtimeId, title, description }) => (
            <Text key={runtimeId} numberOfLines={2} style={styles.detail}>
              {[`• ${title}`, introductionLine(description)].filter(Boolean).join(" — ")}
            </Text>
          ))}
          {group.entryCount > entries.length && (
            <Text style={[styles.detail, styles.note]}>仅预览部分条目，绑定范围为整个库。</Text>
          )}
        </View>
      )}
    </>
  );
}

/**
 * `checkedRow` changes the border colour and `disabledRow` the background, so a row that is ticked
 * and locked shows both.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    row: {
      borderWidth: 1,
      borderColor: colors.borderSoft,
      borderRadius: radii.md,
      backgroundColor: colors.canvas,
    },
    checkedRow: { borderColor: colors.muted },
    disabledRow: { backgroundColor: colors.surfaceMuted },
    choice: { flexDirection: "row", gap: spacing.md, padding: spacing.md },
    box: {
      width: 20,
      height: 20,
      alignItems: "center",
      justifyContent: "center",
      borderWidth: 1,
      borderColor: colors.faint,
      borderRadius: 5,
    },
    checkedBox: { borderColor: colors.neutralSolid, backgroundColor: colors.neutralSolid },
    texts: { flex: 1, minWidth: 0, gap: 2 },
    title: { ...typography.treePrimary, color: colors.ink },
    detail: { ...typography.caption, fontWeight: "400", color: colors.muted },
    warning: { color: colors.warning },
    note: { color: colors.faint },
    previewButton: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "space-between",
      paddingHorizontal: spacing.md,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.borderSoft,
    },
    preview: { gap: spacing.xxs, padding: spacing.md, paddingTop: 0 },
  }),
);
