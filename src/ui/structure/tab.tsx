import { StyleSheet, View } from "react-native";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { useAskToLeave } from "@/ui/kit/modals/use-ask-to-leave";
import { spacing } from "@/ui/theme/design-tokens";

interface StructureTabsProps<Key extends string> {
  readonly tabs: readonly { readonly key: Key; readonly label: string }[];
  readonly selected: Key;
  readonly disabled: boolean;
  /** Inside a panel, rather than above it. */
  readonly inset?: boolean;
  readonly onSelect: (key: Key) => void;
}

/** The tabs of a structure dialog. They look the same while a change is saved, which is soon over. */
export function StructureTabs<Key extends string>({
  tabs,
  selected,
  disabled,
  inset = false,
  onSelect,
}: StructureTabsProps<Key>) {
  const askToLeave = useAskToLeave();
  return (
    <View style={!inset && styles.bar}>
      <SegmentedControl
        role="tablist"
        options={tabs.map(({ key, label }) => ({ value: key, label }))}
        value={selected}
        busy={disabled}
        onChange={(key) => askToLeave(() => onSelect(key))}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  bar: { paddingHorizontal: spacing.md, paddingVertical: spacing.xs },
});
