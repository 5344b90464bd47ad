import type { ReactNode } from "react";
import { Pressable, ScrollView, StyleSheet, Text, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { useChoiceRowStyles } from "./choice-row-styles";
import { ComposerSheet, SheetHeader } from "./sheet";

export interface ComposerChoice<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly description: string;
  readonly icon: IconName;
  readonly disabled?: boolean;
}

interface ComposerChoiceModalProps<Value extends string> {
  readonly title: string;
  readonly subtitle: string;
  /** The accessibility label of the backdrop. */
  readonly closeLabel: string;
  readonly options: readonly ComposerChoice<Value>[];
  readonly value: string;
  readonly footer?: ReactNode;
  /** The sheet stays open until its owner closes it. */
  readonly onSelect: (value: Value) => void;
  readonly onClose: () => void;
}

/** A sheet for a single choice, open while mounted. */
export function ComposerChoiceModal<Value extends string>({
  title,
  subtitle,
  closeLabel,
  options,
  value,
  footer,
  onSelect,
  onClose,
}: ComposerChoiceModalProps<Value>) {
  return (
    <ComposerSheet label={title} closeLabel={closeLabel} onClose={onClose}>
      <SheetHeader title={title} subtitle={subtitle} onClose={onClose} />
      <ScrollView style={styles.scroll} contentContainerStyle={styles.content}>
        <View role="radiogroup" aria-label={title}>
          {options.map((option) => (
            <ChoiceRow
              key={option.value}
              option={option}
              selected={option.value === value}
              onPress={() => onSelect(option.value)}
            />
          ))}
        </View>
        {footer}
      </ScrollView>
    </ComposerSheet>
  );
}

interface ChoiceRowProps {
  readonly option: ComposerChoice<string>;
  readonly selected: boolean;
  readonly onPress: () => void;
}

function ChoiceRow({ option, selected, onPress }: ChoiceRowProps) {
  const { colors } = useTheme();
  const row = useChoiceRowStyles();
  return (
    <Pressable
      role="radio"
      aria-label={`${option.label}，${option.description}`}
      aria-checked={selected}
      disabled={option.disabled ?? false}
      onPress={onPress}
      style={({ pressed }) => [
        row.row,
        styles.row,
        selected && row.selected,
        pressed && row.pressed,
      ]}
    >
      <View style={[row.tile, selected && row.selectedTile]}>
        <AppIcon name={option.icon} size={17} color={selected ? colors.primary : colors.muted} />
      </View>
      <View style={row.texts}>
        <Text style={row.label}>{option.label}</Text>
        <Text style={row.description}>{option.description}</Text>
      </View>
      {selected && <AppIcon name="check" size={15} color={colors.primary} />}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  scroll: { flexGrow: 0 },
  content: { padding: spacing.sm },
  row: { minHeight: 64 },
});
