/*
 * Draws one collapsible group of sync switches, with a tri-state box that changes the whole group
 * at once. The group keeps nothing but its expanded state; what is on or off comes in through the
 * entries. A press on a switch or on the box goes out through the same callback as a list of keys
 * and the state they should take, and the display changes once the parent passes new entries.
 */
import { useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { SwitchRow } from "@/ui/kit/controls/switch-row";
import { useSyncStyles } from "@/ui/sync/styles";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { ScopeEntry } from "./entries";

/**
 * The keys are those to change, not the full selection; keys left out keep their state.
 */
export type SetIncluded = (keys: readonly string[], included: boolean) => void;

interface SyncContentGroupProps {
  readonly title: string;
  /**
   * Leaving this undefined omits the line; an empty string would still render one.
   */
  readonly note?: string;
  readonly messages?: readonly string[];
  readonly entries: readonly ScopeEntry[];
  /**
   * Locks the switches and the select-all box, but not expanding and collapsing.
   */
  readonly pending: boolean;
  readonly onToggleMany: SetIncluded;
}

/** A collapsible group with a select-all box, and a switch for each entry. */
export function SyncContentGroup(props: SyncContentGroupProps) {
  const { title, note, messages = [], entries, pending, onToggleMany } = props;
  const { colors } = useTheme();
  const shared = useSyncStyles();
  const styles = useStyles();
  const [expanded, setExpanded] = useState(false);
  // Locked entries count towards the total, so with two entries on and a third locked and off this
  // reads "已启用 2 / 3 项" beside a fully checked box.
  const count = `已启用 ${entries.filter(({ included }) => included).length} / ${entries.length} 项`;
  return (
    <View style={styles.group}>
      <View style={styles.header}>
        <Pressable
          role="button"
          aria-label={`${title}，${count}，${expanded ? "点按收起" : "点按展开"}`}
          aria-expanded={expanded}
          style={[styles.row, styles.grow]}
          onPress={() => setExpanded(!expanded)}
        >
          <AppIcon
            name={expanded ? "chevron-down" : "chevron-right"}
            size={16}
            color={colors.muted}
          />
          <View style={styles.grow}>
            <Text role="heading" style={styles.title}>
              {title}
            </Text>
            <Text style={shared.muted}>{count}</Text>
          </View>
        </Pressable>
        <SelectAllBox {...props} />
      </View>
      {expanded && (
        <View style={[shared.section, styles.body]}>
          {note !== undefined && <Text style={shared.muted}>{note}</Text>}
          {messages.length > 0 && <Text style={shared.muted}>{messages.join("\n")}</Text>}
          {entries.length === 0 && <Text style={shared.muted}>{`暂无可同步的${title}内容`}</Text>}
          {entries.map((entry) => (
            <EntrySwitch
              key={entry.key}
              entry={entry}
              disabled={pending || entry.disabled}
              onPress={() => onToggleMany([entry.key], !entry.included)}
            />
          ))}
        </View>
      )}
    </View>
  );
}

function SelectAllBox({ title, entries, pending, onToggleMany }: SyncContentGroupProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Locked entries are left out of both the checked state and the keys that are sent. Otherwise
  // one paused work would keep the conversation group from ever showing as fully selected.
  const toggleable = entries.filter((entry) => !entry.disabled);
  // The length check matters because every() is true for an empty list, which would show an empty
  // group as checked.
  const isAllOn = toggleable.length > 0 && toggleable.every(({ included }) => included);
  // Looks at the full list, so an entry that is on but locked would still show a dash instead of
  // an empty box.
  const isMixed = !isAllOn && entries.some(({ included }) => included);
  const disabled = pending || toggleable.length === 0;
  const toggleAll = () => {
    // Picks just the entries that have to change. With on, off, off, isAllOn is false, so the two
    // that are off are sent with true; with all three on, the three are sent with false. A mixed
    // group is therefore filled first and cleared by the next press.
    const keys = toggleable.filter(({ included }) => included === isAllOn).map(({ key }) => key);
    onToggleMany(keys, !isAllOn);
  };
  return (
    <Pressable
      role="checkbox"
      aria-label={`全选${title}`}
      aria-checked={isMixed ? "mixed" : isAllOn}
      disabled={disabled}
      style={[styles.boxTarget, disabled && styles.dimmed]}
      onPress={toggleAll}
    >
      <View style={[styles.box, (isAllOn || isMixed) && styles.boxFilled]}>
        {isAllOn && <AppIcon name="check" size={14} color={colors.onPrimary} />}
        {isMixed && <View style={styles.dash} />}
      </View>
    </Pressable>
  );
}

interface EntrySwitchProps {
  readonly entry: ScopeEntry;
  /**
   * Covers both a pending request and the entry's own lock; the group combines the two.
   */
  readonly disabled: boolean;
  /**
   * Takes no value: the group derives the new state by negating the entry's current one, so the
   * switch stays controlled by its entry.
   */
  readonly onPress: () => void;
}

function EntrySwitch({ entry, disabled, onPress }: EntrySwitchProps) {
  const shared = useSyncStyles();
  const styles = useStyles();
  return (
    <View style={styles.row}>
      <View style={styles.grow}>
        <Text style={shared.text}>{entry.title}</Text>
        <Text style={shared.muted}>{entry.detail}</Text>
      </View>
      <SwitchRow
        accessibilityLabel={`同步 ${entry.title}`}
        value={entry.included}
        disabled={disabled}
        onChange={onPress}
        style={disabled && styles.dimmed}
      />
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    group: {
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    header: {
      flexDirection: "row",
      alignItems: "center",
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm,
    },
    body: { padding: spacing.md },
    row: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
    },
    grow: { flex: 1, minWidth: 0 },
    title: { ...typography.heading, color: colors.ink },
    boxTarget: {
      width: control.minimumTouchTarget,
      height: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
    },
    box: {
      width: 22,
      height: 22,
      alignItems: "center",
      justifyContent: "center",
      borderWidth: 1.5,
      borderColor: colors.faint,
      borderRadius: 6,
    },
    boxFilled: { borderColor: colors.primary, backgroundColor: colors.primary },
    dash: { width: 10, height: 2, borderRadius: 1, backgroundColor: colors.onPrimary },
    dimmed: { opacity: 0.5 },
  }),
);
