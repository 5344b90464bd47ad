/*
 * Shows a fetched model list as a dropdown in which several models can be ticked. The trigger
 * displays the confirmed ticks, while the open list works on its own pending copy. Confirming
 * sends that copy to the parent and closes the popover; closing it any other way throws the copy
 * away. The user can also leave the list for typing an id by hand, which the parent handles.
 */
import { useRef, useState } from "react";
import { FlatList, Pressable, StyleSheet, Text, View } from "react-native";
import type { RemoteModel } from "@/domain/models/remote-list";
import { AppButton } from "@/ui/kit/controls/app-button";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { FormPopover } from "@/ui/kit/forms/popover";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface RemoteModelMultiSelectProps {
  readonly models: readonly RemoteModel[];
  /** The confirmed ticks. */
  readonly selectedIds: readonly string[];
  readonly disabled?: boolean;
  readonly busy?: boolean;
  /**
   * Read at mount only. To open the list again for new models, the parent has to remount the
   * component with another key.
   */
  readonly initiallyOpen?: boolean;
  readonly onChange: (ids: readonly string[]) => void;
  /**
   * Asks the parent to switch to typed input; this component has no text field for an id.
   */
  readonly onManual: () => void;
}

/** Picks one or several of the models that a provider lists. Ticks count once they are confirmed. */
export function RemoteModelMultiSelect({
  models,
  selectedIds,
  disabled = false,
  busy = false,
  initiallyOpen = false,
  onChange,
  onManual,
}: RemoteModelMultiSelectProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const triggerRef = useRef<View>(null);
  const [isOpen, setOpen] = useState(initiallyOpen);
  // Tracked because the trigger's outline is turned off, so the border colour has to show the
  // focus.
  const [isFocused, setFocused] = useState(false);
  const close = () => setOpen(false);
  // Follows the order of the listing. A selected id that isn't listed adds no name, and with no
  // names at all the placeholder text is shown.
  const names = modelsWithIds(models, selectedIds).map(modelName).join("、");

  // The popover is mounted only while open, so `TickList` starts from the confirmed ticks at each
  // opening.
  return (
    <>
      <Pressable
        ref={triggerRef}
        role="button"
        aria-label="选择模型 ID"
        aria-expanded={isOpen}
        aria-busy={busy}
        disabled={disabled || busy}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
        onPress={() => setOpen(true)}
        style={[styles.trigger, (isFocused || isOpen) && styles.triggerActive]}
      >
        <Text numberOfLines={1} style={[styles.names, (!names || disabled) && styles.placeholder]}>
          {names || "请选择模型"}
        </Text>
        <AppIcon name="chevron-down" size={16} color={colors.muted} />
      </Pressable>
      {isOpen && (
        <FormPopover
          anchorRef={triggerRef}
          label="选择模型 ID"
          closeLabel="取消模型选择"
          minimumWidth={0}
          scrollable={false}
          onClose={close}
        >
          <TickList
            models={models}
            selectedIds={selectedIds}
            disabled={disabled}
            busy={busy}
            onManual={() => {
              // Reports no ids, so the pending ticks are lost with the popover.
              close();
              onManual();
            }}
            onChange={(ids) => {
              onChange(ids);
              close();
            }}
          />
        </FormPopover>
      )}
    </>
  );
}

/** In the order of the listing, whatever the order of the ids. */
export function modelsWithIds(
  models: readonly RemoteModel[],
  ids: readonly string[],
): readonly RemoteModel[] {
  // A set keeps this to one pass over the models, even with thousands of them ticked. Models a, b,
  // c with ids c, a give a, c; repeated ids count once and unknown ones are dropped.
  const wanted = new Set(ids);
  return models.filter(({ id }) => wanted.has(id));
}

/**
 * The parent component has filled in the defaults, so the optional props become required here.
 */
type TickListProps = Required<Omit<RemoteModelMultiSelectProps, "initiallyOpen">>;

/** Holds the pending ticks, so closing the popover drops them. */
function TickList({ models, selectedIds, disabled, busy, onChange, onManual }: TickListProps) {
  const styles = useStyles();
  // Copied once at mount. A later change of `selectedIds` doesn't reach a list that is already
  // open.
  const [pendingIds, setPendingIds] = useState(selectedIds);
  // Gives the rows a quick lookup, while the array above keeps the ids in the form that `onChange`
  // passes on.
  const pending = new Set(pendingIds);
  // Works from the latest state, so two quick presses both count. A new tick is appended: "a" plus
  // "b" gives a, b, and pressing "a" again leaves b. The order is that of the presses, which is
  // why `modelsWithIds` sorts by the listing.
  const toggle = (id: string) =>
    setPendingIds((ids) => (ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id]));

  // `renderItem` is a new function on each render, and this is what makes the list redraw its rows
  // after a tick. If it were memoized, the ticks would have to be passed as `extraData`. The
  // confirm button is disabled at zero ticks, so a confirmed selection has at least one id.
  return (
    <>
      <FlatList
        data={models}
        keyExtractor={({ id }) => id}
        renderItem={({ item }) => (
          <TickRow
            model={item}
            ticked={pending.has(item.id)}
            disabled={disabled}
            busy={busy}
            onToggle={toggle}
          />
        )}
        windowSize={11} // in heights of this short list; a provider may list 2,000 models
        keyboardShouldPersistTaps="handled"
        style={styles.list}
      />
      <View style={styles.footer}>
        <AppButton
          compact
          label="手动输入"
          tone="ghost"
          disabled={disabled}
          busy={busy}
          onPress={onManual}
        />
        <AppButton
          compact
          label="确认"
          disabled={disabled || pendingIds.length === 0}
          busy={busy}
          style={styles.confirm}
          onPress={() => onChange(pendingIds)}
        />
      </View>
    </>
  );
}

interface TickRowProps {
  readonly model: RemoteModel;
  readonly ticked: boolean;
  readonly disabled: boolean;
  readonly busy: boolean;
  /**
   * Takes the id, so all rows can share one function instead of getting a closure each.
   */
  readonly onToggle: (id: string) => void;
}

/**
 * The id gets a second line only when it differs from the name; a model without a label would
 * otherwise show the same text twice.
 */
function TickRow({ model, ticked, disabled, busy, onToggle }: TickRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const name = modelName(model);
  return (
    <Pressable
      role="checkbox"
      aria-label={name}
      aria-checked={ticked}
      aria-busy={busy}
      disabled={disabled || busy}
      onPress={() => onToggle(model.id)}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <View style={styles.texts}>
        <Text style={styles.name}>{name}</Text>
        {name !== model.id && <Text style={styles.id}>{model.id}</Text>}
      </View>
      <View style={[styles.mark, ticked && styles.markTicked]}>
        {ticked && <AppIcon name="check" size={13} color={colors.onPrimary} />}
      </View>
    </Pressable>
  );
}

/**
 * Uses `||` so that an empty label falls back to the id as well as a missing one.
 */
function modelName({ id, label }: RemoteModel): string {
  return label || id;
}

/**
 * Later styles win in the arrays above, so `triggerActive`, `placeholder` and `markTicked` need to
 * set just what differs. The list takes the height of its rows up to 240 and scrolls beyond that.
 * At full height, a window size of 11 keeps about 11 × 240 = 2640 units of rows rendered.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    trigger: {
      minHeight: control.inputHeight,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.md,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.sm,
      outlineWidth: 0, // the border shows the focus
      outlineStyle: "solid",
    },
    triggerActive: { borderColor: colors.primary },
    names: { ...typography.caption, flex: 1, color: colors.ink },
    placeholder: { color: colors.faint },
    list: { maxHeight: 240, flexGrow: 0, flexShrink: 1 },
    row: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.md,
      paddingVertical: 6,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    texts: { flex: 1, minWidth: 0 },
    name: { ...typography.caption, color: colors.ink },
    id: { ...typography.micro, fontWeight: "400", color: colors.muted },
    mark: {
      width: 20,
      height: 20,
      alignItems: "center",
      justifyContent: "center",
      borderWidth: 1,
      borderColor: colors.faint,
      borderRadius: radii.round,
    },
    markTicked: { borderColor: colors.primary, backgroundColor: colors.primary },
    footer: {
      flexDirection: "row",
      justifyContent: "space-between",
      gap: spacing.sm,
      padding: spacing.sm,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.border,
    },
    confirm: { minWidth: 56 },
  }),
);
